/** Picture quality of what is being watched, counted from its start. */
export interface QualitySample {
  drop: number;
  jank: number;
  frz: number;
  und: number;
  slow: number;
  hz: number;
  fps: number;
  h: number;
  dec: string;
}

export interface Watching {
  kind: "live" | "ep" | "film";
  title: string;
  ch: string;
  src: string;
}

/** How well things play, for those who agreed to tell. */
export interface Telemetry {
  watchStart(what: Watching): void;
  watchEnd(): void;
  cut(why: string): void;
  restart(why: string): void;
  ev(kind: "dead" | "zap", data: Record<string, unknown>): void;
  qual(sample: Partial<QualitySample>): void;
}
