import { type Call, expired, json, PASSWORD, profile, refuse, text } from "./call";
import { FIRST } from "./catalogue";
import { live } from "./streams";

/*
 * The portal of set-top boxes: it knows a box by the MAC address in its cookie and gives it a token for the rest.
 * Addresses 00:1A:79:… are known; those that end with ":FF" are blocked.
 */

const known = (mac: string) => /^00:1A:79(:[0-9A-F]{2}){3}$/.test(mac);

export function portal(call: Call): unknown {
  const { url, req, house, asked } = call;
  const q = url.searchParams;
  const mac = asked.user;
  // Anything but a box gets the page of the web server.
  if (!/MAG\d{3}/.test(req.headers["user-agent"] ?? "")) return refuse(call, 404);
  if (q.get("action") === "handshake")
    return json(call, { js: known(mac) ? { token: token(house.token(mac)), random: "" } : {} });
  const given = /^Bearer (\w+)$/.exec(req.headers.authorization ?? "")?.[1];
  if (!given?.startsWith("T") || expired(given.slice(1).replace(/X.*/, "")))
    return text(call, "Authorization failed.", "text/html");
  const { stock } = profile(house, mac);
  switch (`${q.get("type")}/${q.get("action")}`) {
    case "stb/get_profile":
      return json(call, {
        js: {
          id: "4711",
          name: mac,
          status: mac.endsWith(":FF") ? 2 : 0,
          blocked: mac.endsWith(":FF") ? "1" : "0",
        },
      });
    case "account_info/get_main_info": {
      const end = new Date(Date.now() + 90 * 86_400_000).toISOString().slice(0, 19).replace("T", " ");
      return json(call, { js: { mac, phone: end } });
    }
    case "itv/get_genres":
      return json(call, {
        js: [
          { id: "*", title: "All", alias: "All" },
          ...stock.live.map((c) => ({ id: c.id, title: c.name, alias: c.name.toLowerCase() })),
        ],
      });
    case "itv/get_all_channels": {
      const data = Array.from({ length: stock.sizes.live }, (_, i) => {
        const c = stock.channel(i);
        return {
          id: String(FIRST.live + i),
          name: c.name,
          number: String(i + 1),
          tv_genre_id: c.category.id,
          logo: c.logo,
          xmltv_id: c.tvg,
          cmd: c.kind === "line" ? "" : `ffmpeg http://localhost/ch/${FIRST.live + i}_`,
          censored: c.category.theme === "adulte" ? "1" : 0,
        };
      });
      return json(call, { js: { total_items: data.length, max_page_items: 14, data } });
    }
    case "itv/create_link": {
      const id = /\/ch\/(\d+)_/.exec(q.get("cmd") ?? "")?.[1];
      const link = `${house.url}/play/live.php?mac=${mac}&stream=${id}&extension=ts&play_token=${house.token(mac)}`;
      return json(call, { js: { id, cmd: id ? `ffmpeg ${link}` : "", streamer_id: 0 } });
    }
    default:
      return json(call, { js: [] });
  }
}

const token = (end: string) => `T${end}X${Math.random().toString(36).slice(2)}`;

/** The link that the portal gave; it works as long as its token. */
export function play(call: Call): unknown {
  const q = call.url.searchParams;
  if (!known(call.asked.user) || expired(q.get("play_token") ?? "1")) return refuse(call, 403);
  return live(call, call.asked.user, PASSWORD, q.get("stream") ?? "", q.get("extension") ?? "ts");
}
