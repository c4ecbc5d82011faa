import { asIs } from "../../js/lib/translate";
import type { ChannelProgramme } from "../../js/types/guide";
import { C } from "../ctx";
import { nameOf } from "../data";
import { recOk, recRule, schedule } from "../rec";
import { hasReminder, remindOf } from "../remind";
import { type ChoiceItem, choose } from "../ui";

/** What can be done with a programme that was found in the guide. */
export async function PAGES_SEARCH_PROG({ c, p }: ChannelProgramme): Promise<void> {
  const reminded = hasReminder(c, p.s);
  const watch: ChoiceItem<() => unknown> = {
    l: "Regarder maintenant",
    icon: "play",
    v: () => C.playLive(c, [c]),
  };
  const remind: ChoiceItem<() => unknown> = {
    l: "Me rappeler",
    d: reminded ? "Rappel prévu · OK le supprime" : "Notification quelques minutes avant",
    icon: "bell",
    v: () => remindOf(c, p),
  };
  const record: ChoiceItem<() => unknown>[] = [
    {
      l: "Enregistrer cette diffusion",
      icon: "rec",
      v: () => schedule(c, p),
    },
    {
      l: "Enregistrer toutes les diffusions",
      d: "Les prochaines aussi, automatiquement",
      icon: "refresh",
      v: () => recRule(c, p),
    },
  ];
  const act = await choose(`${asIs(p.t)} · ${asIs(nameOf(c))}`, [
    p.s <= Date.now() ? watch : remind,
    ...(recOk() ? record : []),
  ]);
  await act?.();
}
