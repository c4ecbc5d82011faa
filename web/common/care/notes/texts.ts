/*
 * Holds the release notes as plain text, one list for each language, and gives them out through a
 * single table keyed by language. `notesFor` loads this module with a dynamic import, so the texts
 * are fetched when somebody first asks for them, and picks one list by the result of `languageOf`.
 * `notesHtml` then hands each string to `splitNote` for its device, title and text, and to
 * `iconOf` for its picture, so the wording up to the colons is data as well as prose. Position
 * carries meaning too: `CUR` in the module that loads this one counts the current notes from the
 * top.
 */
import type { Language } from "../../../js/lib/locale";

/*
 * Release notes, the newest first, the same in every language: a device and a short title where they help, then the
 * text. The first four are those of the running version.
 */

const fr = [
  "Profil enfant : sur PC et téléphone aussi, il montre maintenant tout ce qui n'est pas verrouillé. Parents, verrouillez ce qu'il ne doit pas voir, ou activez le Mode Enfants pour ne garder que le contenu jeunesse.",
  "Compte Google : vos favoris, vos reprises, vos listes et vos réglages vous suivent sur la TV, le PC, le téléphone et la tablette. Un compte Trakt retient aussi ce que vous avez vu.",
  "TV : Plusieurs chaînes à la fois : ajoutez-en jusqu'à quatre au multi-écran avec la touche Menu, et passez de l'une à l'autre avec les flèches.",
  "Anglais et néerlandais : Vyn TV parle aussi ces deux langues, sur tous vos appareils. Choisissez la vôtre dans les réglages.",
  "Quand ça ne marche pas : Vyn TV dit en une phrase d'où vient le problème — votre abonnement, votre réseau, l'appareil ou la chaîne — et ce qui aide.",
  "Chaînes mortes : vos favoris ou toutes vos chaînes sont testés sans gêner votre abonnement, et celles qui ne répondent plus se masquent d'un geste.",
  "Mises à jour : une nouvelle version est proposée avec ce qu'elle apporte, et tout est sauvegardé avant chaque installation.",
  "Profils et code parental : chacun retrouve ses favoris et ses reprises, les enfants ont leur temps d'écran et un couvre-feu, et ce qui est protégé demande le code.",
  "Sauvegardes : tous vos réglages tiennent dans un fichier, chiffré si vous le voulez, et une copie est gardée chaque jour.",
  "Guide : tout ce qui passe, heure par heure en grille, avec des rappels pour ce qui vient.",
  "Enregistrements : une chaîne s'enregistre pendant que vous la regardez, sur la même connexion, et reprend seule après une coupure.",
  "Fiches : résumé, acteurs, saisons, autres versions et bande-annonce de chaque film et de chaque série.",
  "TV : la touche Guide ouvre le programme de toutes les chaînes, depuis n'importe quel écran.",
  "TV : un aperçu de la chaîne joue à côté de la liste, et passe en plein écran sans se recharger.",
  "PC : Ctrl + K trouve une chaîne, un film ou un programme en quelques lettres.",
  "Recherche : un titre se trouve aussi par le nom d'origine, ou avec une faute de frappe.",
  "Son Dolby : les films dont le navigateur ne le lit pas passent par ffmpeg quand il est installé.",
  "Sous-titres : ceux du film, ou trouvés en ligne, à la taille et à la couleur que vous choisissez.",
  "Démarrage : l'accueil apparaît tout de suite, même avec 300 000 titres ; le reste arrive pendant que vous regardez.",
];

/**
 * `typeof fr` comes out as `string[]`, so the compiler checks that these are strings, but not that
 * there are as many as in French or that they stand in the same order. That is kept by hand: entry
 * 3 is the multiview in all three lists, entry 19 the start-up. A note added at the top of one
 * list goes to the same place in the other two, and `CUR` has to follow: with one new note above
 * the present four and `CUR` still 4, the fourth of them would count as an older one.
 */
const en: typeof fr = [
  "Kids profile: on PC and phone too, it now shows everything that isn't locked. Parents, lock what it shouldn't show, or turn on Kids mode to keep children's content only.",
  "Google account: your favourites, resume points, lists and settings follow you on TV, PC, phone and tablet. A Trakt account also remembers what you have watched.",
  "TV: Several channels at once: add up to four to the multiview with the Menu key, and go from one to the next with the arrows.",
  "English and Dutch: Vyn TV speaks these two languages too, on all your devices. Choose yours in the settings.",
  "When something goes wrong: Vyn TV says in one sentence where the problem lies — your subscription, your network, the device or the channel — and what helps.",
  "Dead channels: your favourites or all your channels are tested without getting in the way of your subscription, and those that no longer answer are hidden in one go.",
  "Updates: a new version is offered with what it brings, and everything is backed up before every installation.",
  "Profiles and PIN: everyone finds their own favourites and resume points, children have their screen time and a bedtime, and what is protected asks for the PIN.",
  "Backups: all your settings fit in one file, encrypted if you like, and a copy is kept every day.",
  "Guide: everything that is on, hour by hour as a grid, with reminders for what comes next.",
  "Recordings: a channel is recorded while you watch it, on the same connection, and goes on by itself after a cut.",
  "Details pages: plot, actors, seasons, other versions and trailer of every film and series.",
  "TV: the Guide key opens the programmes of all channels, from any screen.",
  "TV: a preview of the channel plays beside the list, and fills the screen without loading again.",
  "PC: Ctrl + K finds a channel, a film or a programme in a few letters.",
  "Search: a title is also found by its original name, or with a typing mistake.",
  "Sound: films whose Dolby sound the browser can't play go through ffmpeg where it is installed.",
  "Subtitles: those of the film, or found online, in the size and colour that you choose.",
  "Start-up: the home screen is there at once, even with 300,000 titles; the rest arrives while you watch.",
];

/**
 * Same order and number as the French list, 19 entries. Punctuation follows the language, not the
 * French text: no space before a colon, and 300.000 where French writes 300 000 and English
 * 300,000. A device prefix such as "TV:" or "PC:" stands before the title, so an entry can have
 * two colons, as the third one does; a further colon near the start of a sentence could be taken
 * for the end of a title.
 */
const nl: typeof fr = [
  "Kinderprofiel: ook op pc en telefoon toont het nu alles wat niet vergrendeld is. Ouders, vergrendel wat het niet mag tonen, of zet de Kindermodus aan om alleen kinderinhoud over te houden.",
  "Google-account: uw favorieten, kijkposities, lijsten en instellingen volgen u op tv, pc, telefoon en tablet. Een Trakt-account onthoudt ook wat u hebt bekeken.",
  "TV: Meerdere zenders tegelijk: voeg er met de Menu-toets tot vier aan multiview toe, en ga met de pijltjes van de ene naar de andere.",
  "Engels en Nederlands: Vyn TV spreekt ook deze twee talen, op al uw toestellen. Kies de uwe in de instellingen.",
  "Als er iets misgaat: Vyn TV zegt in één zin waar het probleem zit — uw abonnement, uw netwerk, het toestel of de zender — en wat helpt.",
  "Dode zenders: uw favorieten of al uw zenders worden getest zonder uw abonnement te hinderen, en wie niet meer antwoordt, verbergt u in één keer.",
  "Updates: een nieuwe versie wordt aangeboden met wat ze brengt, en voor elke installatie wordt alles bewaard.",
  "Profielen en pincode: iedereen vindt zijn eigen favorieten en kijkposities terug, kinderen hebben hun schermtijd en een bedtijd, en wat beschermd is, vraagt de pincode.",
  "Back-ups: al uw instellingen passen in één bestand, versleuteld als u dat wilt, en elke dag wordt een kopie bewaard.",
  "Gids: alles wat er te zien is, uur na uur in een raster, met herinneringen voor wat nog komt.",
  "Opnames: een zender wordt opgenomen terwijl u kijkt, over dezelfde verbinding, en gaat na een onderbreking vanzelf verder.",
  "Detailpagina's: samenvatting, acteurs, seizoenen, andere versies en trailer van elke film en serie.",
  "TV: de Gids-toets opent de programma's van alle zenders, vanaf elk scherm.",
  "TV: een voorbeeld van de zender speelt naast de lijst en vult het scherm zonder opnieuw te laden.",
  "PC: Ctrl + K vindt een zender, een film of een programma in enkele letters.",
  "Zoeken: een titel wordt ook gevonden met zijn oorspronkelijke naam, of met een tikfout.",
  "Geluid: films waarvan de browser het Dolby-geluid niet speelt, gaan via ffmpeg waar dat geïnstalleerd is.",
  "Ondertitels: die van de film, of online gevonden, in de grootte en kleur die u kiest.",
  "Opstarten: het startscherm is er meteen, zelfs met 300.000 titels; de rest komt terwijl u kijkt.",
];

/**
 * `Record<Language, …>` makes the compiler ask for a list for every member of `Language`: a
 * language added there doesn't build until it has its notes here. The shorthand turns the names of
 * the constants into the keys, so renaming `nl` alone would break the lookup by language. Callers
 * get the list itself, not a copy, on each call; `readonly` keeps them from sorting or cutting it
 * in place, which would change it for everybody until the page loads again. Use `slice` to take a
 * part, such as the first `CUR`.
 */
export const NOTES: Record<Language, readonly string[]> = { fr, en, nl };
