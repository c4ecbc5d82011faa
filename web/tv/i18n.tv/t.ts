import type { Entry } from "../../js/lib/translate";

/* The rail on the left, the names of the screens, and the menus of items. */

export default [
  ["Guide TV", "TV guide", "Tv-gids"],
  [
    "Cet écran ne s'ouvre pas : relancez Vyn TV",
    "This screen won't open: restart Vyn TV",
    "Dit scherm opent niet: start Vyn TV opnieuw",
  ],
  ["Code PIN pour ouvrir les réglages", "PIN to open the settings", "Pincode om de instellingen te openen"],
  ["Retour : arrêter", "Back: stop", "Terug: stoppen"],
  ["Chargement en arrière-plan…", "Loading in the background…", "Laden op de achtergrond…"],

  ["Mes listes…", "My lists…", "Mijn lijsten…"],
  [
    "Ajouter à une liste ou en créer une",
    "Add to a list, or make one",
    "Aan een lijst toevoegen, of er een maken",
  ],
  ["Ouvrir dans un autre lecteur", "Open in another player", "In een andere speler openen"],
  ["Nom d'origine : {1}", "Original name: {1}", "Oorspronkelijke naam: {1}"],
  ["Sur tous vos appareils", "On all your devices", "Op al uw toestellen"],
  ["cette chaîne", "this channel", "deze zender"],
  ["ce film", "this film", "deze film"],
  ["cette série", "this series", "deze serie"],
  ["Masquer {1}", "Hide {=1}", "{=1} verbergen"],
  ["réversible", "can be undone", "kan ongedaan worden gemaakt"],
  ["Suivre « {1} »", "Follow “{1}”", "„{1}” volgen"],
  ["Ne plus suivre « {1} »", "Stop following “{1}”", "„{1}” niet meer volgen"],
  [
    "Prévenu à chaque diffusion, sur toutes vos chaînes",
    "A notice each time it is on, on any of your channels",
    "Een melding bij elke uitzending, op al uw zenders",
  ],
  ["commencé à {1}", "started at {1}", "begonnen om {1}"],
  [
    "HD, FHD, 4K ou autre abonnement",
    "HD, FHD, 4K or another subscription",
    "HD, FHD, 4K of een ander abonnement",
  ],
  ["Déplacer dans mes favoris…", "Move within my favourites…", "Verplaatsen in mijn favorieten…"],
  [
    "Changer l'ordre des chaînes favorites",
    "Change the order of your favourite channels",
    "De volgorde van uw favoriete zenders wijzigen",
  ],
  ["Programme TV et replay", "TV guide and catch-up", "Tv-gids en terugkijken"],
  ["Programme TV de la chaîne", "The channel's programmes", "Programma's van de zender"],
  [
    "Revoir les émissions des derniers jours",
    "Watch programmes of the past days",
    "Programma's van de voorbije dagen terugkijken",
  ],
  ["Association choisie à la main", "Linked by hand", "Met de hand gekoppeld"],
  [
    "Si le programme affiché est absent ou faux",
    "When the programmes shown are missing or wrong",
    "Als de getoonde programma's ontbreken of fout zijn",
  ],
  ["Enregistrer maintenant", "Record now", "Nu opnemen"],
  ["Programmer un enregistrement", "Schedule a recording", "Een opname plannen"],
  ["jour, heure et durée", "day, time and length", "dag, uur en duur"],
  ["Ajouter au multi-écran", "Add to multiview", "Toevoegen aan multiview"],
  ["Retirer du multi-écran", "Remove from multiview", "Uit multiview verwijderen"],
  ["2 à 4 chaînes en même temps", "2 to 4 channels at once", "2 tot 4 zenders tegelijk"],
  ["Ouvrir le multi-écran ({1})", "Open multiview ({1})", "Multiview openen ({1})"],
  ["Vider le multi-écran", "Empty multiview", "Multiview leegmaken"],
  ["Voir la fiche", "See details", "Details bekijken"],
  [
    "Liste synchronisée sur tous vos appareils",
    "The same list on all your devices",
    "Dezelfde lijst op al uw toestellen",
  ],
  ["Ajouter à « Ma soirée »", "Add to “My evening”", "Toevoegen aan „Mijn avond”"],
  ["Retirer de « Ma soirée »", "Remove from “My evening”", "Uit „Mijn avond” verwijderen"],
  [
    "Films à enchaîner ce soir",
    "Films to watch tonight, one after another",
    "Films voor vanavond, na elkaar",
  ],
] satisfies readonly Entry[];
