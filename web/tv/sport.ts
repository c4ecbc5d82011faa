import { startingNow } from "../common/guide/sport";
import { guideTime, shownTime, titleFinder } from "../js/lib/epg";
import { kidsContent } from "../js/lib/kids";
import { inTurns } from "../js/pacing";
import type { ChannelProgramme, Programme } from "../js/types/guide";
import { atRest, isFree } from "./calm";
import { hm } from "./cards";
import { C } from "./ctx";
import { D, eo, nameOf, opt, rawEpg, zapFrom } from "./data";
import { kids } from "./profiles";
import { choose } from "./ui";

/* Matches of the user's teams, and programmes that he follows, are announced when they begin. */

/** What was announced, by channel and start. */
const told = new Set<string>();

const names = (list: readonly string[]): string[] =>
  list.map((name) => name.trim()).filter((name) => name.length > 2);
const busy = (): boolean => atRest() || !isFree();

async function next(): Promise<ChannelProgramme | undefined> {
  const wanted = names([...opt("sportTeams"), ...opt("progFav")]);
  if (!wanted.length || busy()) return undefined;
  const found = await inTurns(startingNow(D.live, rawEpg, wanted, guideTime(Date.now(), eo())));
  return found.find(({ c, p }) => !told.has(`${c.id}|${p.s}`) && (!kids() || kidsContent(c)));
}

const isMatch = ({ t }: Programme): boolean =>
  names(opt("sportTeams")).some((team) => titleFinder(team)?.(t));

/** Offers to watch what begins now. Each broadcast is offered once. */
export async function sportTick(): Promise<void> {
  const found = await next();
  // Something may have been opened meanwhile. What begins now still does in two minutes.
  if (!found || busy()) return;
  const { c, p } = found;
  told.add(`${c.id}|${p.s}`);
  const start = shownTime(p.s, eo());
  const match = isMatch(p);
  const watch = await choose(
    `${match ? "⚽" : "🔔"}  ${p.t}`,
    [
      {
        l: `Regarder sur ${nameOf(c)}`,
        d: `${start <= Date.now() ? "Commencé" : "Commence"} à ${hm(start)}`,
        icon: "play",
        v: true,
      },
      { l: "Plus tard", icon: "clock", v: false },
    ],
    undefined,
    { text: match ? "Un match de vos équipes commence." : "Une émission que vous suivez commence." },
  );
  if (watch) C.playLive(c, zapFrom(c));
}
