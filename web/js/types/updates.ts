/** What the host found of the latest release. Versions are three numbers joined by points. */
export interface UpdateCheck {
  ok: boolean;
  error?: string;
  /** It is newer than what runs. */
  newer?: boolean;
  /** Nothing is published yet. */
  none?: boolean;
  latest?: string;
  current?: string;
  date?: string | number;
  /** Bytes of the package. */
  size?: number;
  /** Markdown. */
  notes?: string;
  /** Address of the package; empty when there is none for this device. */
  dl?: string;
  name?: string;
  /** Page of the release. */
  url?: string;
  /** The panel holds it back from this device: set here, never by the host. */
  held?: boolean;
}

/** The release before the running one. */
export interface PreviousRelease {
  ok: boolean;
  error?: string;
  none?: boolean;
  version?: string;
  current?: string;
  dl?: string;
  name?: string;
  size?: number;
}

/** How far a download is: per cent, bytes so far and in all; `tot` 0 when nobody knows. */
export interface UpdateProgress {
  pct?: number;
  got?: number;
  tot?: number;
}

/** How an update ended, as the next start finds it. */
export interface InstallOutcome {
  res: "ok" | "fail";
  ver: string;
  from: string;
  /** Minutes between the installation and this start. */
  min: number;
}
