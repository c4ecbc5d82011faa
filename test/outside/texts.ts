/*
 * What the outside services tell of the films and series in the sample catalogue: sentences in French, each with its
 * English twin, so that a translation can really be given.
 */

type Twin = readonly [fr: string, en: string];

/**
 * Trimming the whole block first drops the line breaks at both ends, which would otherwise become
 * empty pairs. Each line needs one " | " between its two sentences: the cast hides the check from
 * the compiler, so a line without it would give a pair whose English is undefined.
 */
const twins = (text: string): Twin[] =>
  text
    .trim()
    .split("\n")
    .map((l) => l.trim().split(" | ") as unknown as Twin);

/**
 * An English sentence here must end in a full stop, question mark or exclamation mark and have
 * none inside, because translated cuts a text at these marks and looks up each piece whole. An
 * abbreviation with a dot would split the sentence, and neither half would be found.
 */
const BEGINNINGS = twins(`
  À la mort de son père, Lise revient dans le port qu'elle avait juré d'oublier. | After the death of her father, Lise comes back to the harbour that she had sworn to forget.
  Un pianiste célèbre disparaît la veille du concert qui devait clore sa carrière. | A famous pianist disappears on the eve of the concert that was to end his career.
  Dans une vallée promise aux eaux d'un barrage, une institutrice refuse de fermer son école. | In a valley that is to be flooded by a dam, a teacher refuses to close her school.
  Trois amis d'enfance se retrouvent vingt ans après l'été qui les a séparés. | Three childhood friends meet again twenty years after the summer that tore them apart.
  Une traductrice reçoit par erreur le journal d'un homme que tout le monde croit mort. | A translator is sent by mistake the diary of a man who is believed to be dead.
  Le gardien d'un musée de province découvre qu'un tableau change chaque nuit. | The guard of a small museum finds out that one of the paintings is changing every night.
  Pour sauver la ferme familiale, deux sœurs acceptent le pari d'un inconnu. | To save the farm of their family, two sisters take up the bet of a stranger.
  Au dernier étage d'un hôtel fermé pour l'hiver, une lumière s'allume chaque soir à la même heure. | On the top floor of a hotel that is closed for the winter, a light goes on at the same time every evening.
  Ancien champion, Marius entraîne dans l'ombre les enfants d'un quartier que la ville a oublié. | A former champion, Marius trains the children of a district that the city has forgotten.
  Une géologue remonte de la glace un objet qui ne devrait pas s'y trouver. | A geologist brings up from the ice an object that should not be there.
  Le jour de ses quarante ans, Samir apprend qu'il a un frère à l'autre bout du pays. | On the day he turns forty, Samir learns that he has a brother at the other end of the country.
  Dans un village sans réseau, la radio locale se met à annoncer les nouvelles du lendemain. | In a village without any network, the local radio begins to give the news of the next day.
`);

/**
 * The place of a line counts, as plotOf picks by index. A line put in or taken out changes the
 * length and with it the remainder, so many titles would get another plot; rewording a line in
 * place changes just the plots that use it.
 */
const MIDDLES = twins(`
  Ce qu'elle croyait un simple détour devient une enquête où chacun a quelque chose à taire. | What was meant to be a short detour turns into an inquiry in which everyone has something to hide.
  Les jours passent, les alliances changent, et la tempête qui approche n'arrange personne. | The days go by, the sides change, and the storm that is coming suits no one.
  Il leur reste une semaine, une vieille camionnette et beaucoup de choses à se dire. | They have one week left, an old van and a lot of things to say to each other.
  Mais la vérité a un prix, et quelqu'un tient déjà les comptes. | But the truth has a price, and someone is already keeping the accounts.
  Entre mensonges polis et silences de famille, un secret remonte lentement à la surface. | Between polite lies and the silence of the family, a secret is slowly rising to the surface.
  Chaque réponse ouvre une porte de plus, et toutes mènent à la même maison. | Each answer opens one more door, and all of them lead to the same house.
  Contre l'avis de tous, ils prennent la route du nord avant la première neige. | Against the advice of everyone, they take the road to the north before the first snow.
  Un enfant muet est le seul témoin, et il dessine toujours le même arbre. | A child who does not speak is the only witness, and he is always drawing the same tree.
  La rumeur court plus vite qu'eux, et la police aussi. | The rumour is running faster than they are, and so are the police.
  Peu à peu, le jeu devient sérieux et les règles ne sont plus les mêmes pour tous. | Little by little the game becomes serious, and the rules are no longer the same for all of them.
  Ils apprennent à se connaître, puis à se méfier l'un de l'autre. | They get to know each other, and then learn to be wary of each other.
  Au village, on se souvient de tout, sauf de cette nuit-là. | In the village they remember everything but that night.
`);

/**
 * These close a plot after any beginning and any middle, since the three parts are picked apart
 * from each other. A sentence that leans on one certain beginning would read wrongly after the
 * others.
 */
const ENDS = twins(`
  Il faudra choisir entre ce qui est juste et ceux qu'on aime. | In the end they must choose between what is right and the ones they love.
  Et si le coupable était celui qui pose les questions ? | And what if the guilty one is the man who asks the questions?
  Au matin, plus rien ne sera à sa place. | In the morning nothing will be in its place.
  Une histoire de courage, de pardon et de mauvais temps. | A story of courage, of forgiveness and of bad weather.
  Certaines promesses se tiennent, même trop tard. | Some promises are kept, even when it is too late.
  Le retour ne ressemblera pas au départ. | The way back will not be like the way there.
  Car la mer rend toujours ce qu'on lui confie. | For the sea always gives back what it was given.
  Tous ne verront pas le printemps. | Not all of them will see the spring.
  Reste à savoir qui racontera l'histoire. | It is still to be seen who will tell the story.
  Ils avaient tout prévu, sauf la joie. | They had planned for everything but for joy.
  La dernière lettre, elle, n'a jamais été ouverte. | As for the last letter, it was never opened.
  À la fin, il ne reste qu'une chanson. | In the end there is only a song that is left.
`);

/** The plot of a title, the same for ever: in French, and in English. */
export function plotOf(n: number): { fr: string; en: string } {
  // The beginning changes with each number, the middle after five and the end after eleven, so
  // neighbours differ though they share sentences. For 100 the indexes are 100 % 12 = 4, 20 % 12 =
  // 8 and 9 % 12 = 9. The same three come back 660 numbers later. The number must be whole and not
  // negative, or an index finds nothing and the join below throws.
  const parts = [
    BEGINNINGS[n % BEGINNINGS.length],
    MIDDLES[Math.floor(n / 5) % MIDDLES.length],
    ENDS[Math.floor(n / 11) % ENDS.length],
  ] as Twin[];
  // Both languages use the same three twins in the same order. The single space between sentences
  // is what translated trims off again, so that an English plot comes back as exactly its French
  // one.
  return { fr: parts.map((p) => p[0]).join(" "), en: parts.map((p) => p[1]).join(" ") };
}

/**
 * Turned round, with the English as the key. The match is exact, down to capitals and the closing
 * mark. Two twins with the same English would leave just the later French, so the English
 * sentences of all three lists must differ from each other.
 */
const FRENCH = new Map([...BEGINNINGS, ...MIDDLES, ...ENDS].map(([fr, en]) => [en, fr]));

/** An English text cut into sentences, each with its French. What isn't known here gets quotation marks. */
export const translated = (text: string): [fr: string, en: string][] =>
  (text.match(/[^.!?]+[.!?]*\s*/g) ?? []).map((en) => [
    `${FRENCH.get(en.trim()) ?? `« ${en.trim()} »`} `,
    en,
  ]);
