/* Release notes as people like to read them: what each is about as a picture, the device it concerns, a title. */

/** The first whose words occur in a note gives its picture. */
export const RULES: readonly (readonly [icon: IconName, words: RegExp])[] = [
  ["film", /bande-annonce|trailer|halo/i],
  ["cast", /chromecast|cast/i],
  ["subs", /sous-titre|subtitle|ondertitel/i],
  ["vol", /\bson\b|dolby|audio|sound|geluid/i],
  ["refresh", /compte|synchro|google|account/i],
  ["palette", /thème|couleur|apparence|oled|noir|theme|colour|look|uiterlijk|kleur/i],
  ["home", /accueil|soir|home|evening|avond|startscherm/i],
  ["rec", /enregistr|record|opname/i],
  ["globe", /anglais|néerlandais|english|dutch|engels|nederlands|langue|language|taal/i],
  ["info", /conseil|astuce|\btips?\b/i],
  ["sliders", /réglage|setting|instelling/i],
  ["tv", /chaîne|zapp|channel|zender/i],
  ["cal", /guide|programme|program|gids|epg/i],
  ["cpu", /mémoire|cache|boîtier|memory|geheugen/i],
  ["lock", /code|sécur|accès|\bpin\b|secur|toegang/i],
  ["search", /recherche|search|zoek/i],
  ["film", /film|série|fiche|affiche|movie|series|poster|detail/i],
  ["zap", /démarrage|rapide|fluid|vitesse|lent|fast|smooth|snel/i],
  ["check", /rapport|diagnostic|bug|corrig|report/i],
];

export const iconOf = (note: string): IconName =>
  RULES.find(([, words]) => words.test(note))?.[0] ?? "sparkles";

const DEVICE =
  /^(PC et téléphone|TV et boîtiers|Téléphone et tablette|Téléphone|Tablette|Windows|Android|PC|TV)\s*:\s*/i;

const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

export interface NoteParts {
  dev: string;
  head: string;
  text: string;
}

/** The device that a note begins with, its short title, and what is left. */
export function splitNote(note?: string): NoteParts {
  const whole = (note ?? "").trim();
  const device = DEVICE.exec(whole);
  const dev = device?.[1] ?? "";
  const rest = whole.slice(device?.[0].length ?? 0);
  const sign = rest.includes(" : ") ? " : " : ": ";
  const at = rest.indexOf(sign);
  if (at <= 3 || at >= 70) return { dev, head: "", text: capital(rest) };
  return { dev, head: capital(rest.slice(0, at).trim()), text: capital(rest.slice(at + sign.length)) };
}
