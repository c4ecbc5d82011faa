import type { ProbeInfo, ProbeTrack } from "../../../web/js/types/playback";

interface Stream {
  codec_type?: string;
  codec_name?: string;
  width?: number;
  channels?: number;
  channel_layout?: string;
  color_transfer?: string;
  tags?: Record<string, string>;
  disposition?: Record<string, number>;
  side_data_list?: { side_data_type?: string }[];
}

/** What ffprobe says of a title, as the page wants it. `hlg`: its HDR is the one of broadcasters. */
export function describe(json: string): { info: ProbeInfo; hlg: boolean } {
  const { format, streams = [] } = JSON.parse(json) as { format?: { duration?: string }; streams?: Stream[] };
  const of = (type: string) => streams.filter((s) => s.codec_type === type);
  const track = (s: Stream): ProbeTrack => {
    // Files write their tags in any case, and "und" for a language that nobody stated.
    const tags = Object.fromEntries(Object.entries(s.tags ?? {}).map(([k, v]) => [k.toLowerCase(), v]));
    const lang = (tags.language ?? "").toLowerCase();
    return { lang: lang === "und" ? "" : lang, codec: s.codec_name ?? "", title: tags.title ?? "" };
  };
  const picture = of("video").find((s) => !s.disposition?.attached_pic);
  const info = {
    ok: !!(picture || of("audio").length),
    dur: Number(format?.duration) || 0,
    video: picture ? { codec: picture.codec_name ?? "", w: picture.width ?? 0 } : null,
    audio: of("audio").map((s) => ({
      ...track(s),
      // "5.1(side)" says where the speakers stand.
      ch:
        s.channel_layout?.replace(/\(.*/, "") ||
        ({ 1: "mono", 2: "stereo", 6: "5.1", 8: "7.1" }[s.channels ?? 0] ?? ""),
    })),
    subs: of("subtitle").map((s) => ({ ...track(s), forced: s.disposition?.forced === 1 })),
    hdr:
      /^(smpte2084|arib-std-b67)$/.test(picture?.color_transfer ?? "") ||
      !!picture?.side_data_list?.some((d) => /DOVI/.test(d.side_data_type ?? "")),
  };
  return { info, hlg: picture?.color_transfer === "arib-std-b67" };
}
