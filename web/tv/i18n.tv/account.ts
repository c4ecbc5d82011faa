import type { Entry } from "../../js/lib/translate";

/* The television's Google account, and what it shares with other devices. */
export default [
  // Signing in and out
  ["Choisissez votre compte Google…", "Choose your Google account…", "Kies uw Google-account…"],
  ["Se déconnecter du compte Google ?", "Sign out of Google?", "Afmelden bij Google?"],
  [
    "Les reprises et favoris restent sur cette TV ; ils ne suivront plus vos autres appareils.",
    "Resume points and favourites stay on this TV; they no longer follow your other devices.",
    "Kijkposities en favorieten blijven op deze tv; ze volgen uw andere toestellen niet meer.",
  ],
  ["Déconnexion impossible : {1}", "Couldn't sign out: {=1}", "Afmelden is niet gelukt: {=1}"],
  ["Compte Google déconnecté", "Signed out of Google", "Afgemeld bij Google"],
  [
    "Avec le compte Google de cette TV (choix à la télécommande)",
    "With this TV's Google account (choose with the remote)",
    "Met het Google-account van deze tv (kiezen met de afstandsbediening)",
  ],
  [
    "Vous pourrez vous connecter depuis « Compte » dans le menu",
    "You can still sign in from “Account” in the menu",
    "U kunt u later nog aanmelden via „Account” in het menu",
  ],
  [
    "Vous pourrez vous connecter depuis « Compte » dans le menu de gauche",
    "You can still sign in from “Account” in the menu on the left",
    "U kunt u later nog aanmelden via „Account” in het menu links",
  ],
  [
    "Connectez votre compte Google : vos films, séries et chaînes reprennent là où vous vous êtes arrêté, sur la TV, le téléphone, la tablette et le PC. Les données restent dans votre Google Drive, dans un dossier caché réservé à Vyn TV.",
    "Sign in with your Google account: your films, series and channels go on where you stopped, on the TV, phone, tablet and PC. The data stays in your Google Drive, in a hidden folder for Vyn TV alone.",
    "Meld u aan met uw Google-account: uw films, series en zenders gaan verder waar u gestopt was, op tv, telefoon, tablet en pc. De gegevens blijven in uw Google Drive, in een verborgen map voor Vyn TV alleen.",
  ],
  [
    "Un compte Google pour tous vos appareils",
    "One Google account for all your devices",
    "Eén Google-account voor al uw toestellen",
  ],
  [
    "Reprenez un film, une série ou une chaîne là où vous en étiez, sur la TV, le téléphone, la tablette ou le PC. Le suivi est rangé dans votre Google Drive (dossier caché réservé à Vyn TV). Vos sources et réglages arrivent aussi : rien à ressaisir.",
    "Go on with a film, a series or a channel where you were, on the TV, phone, tablet or PC. It's all kept in your Google Drive (a hidden folder for Vyn TV alone). Your sources and settings come along too: nothing to type again.",
    "Kijk een film, serie of zender verder waar u gebleven was, op tv, telefoon, tablet of pc. Alles staat in uw Google Drive (een verborgen map voor Vyn TV alleen). Uw bronnen en instellingen volgen ook: niets opnieuw in te voeren.",
  ],
  ["Google s'ouvre dans le navigateur", "Google opens in the browser", "Google opent in de browser"],
  [
    "Connexion Google indisponible",
    "Signing in with Google isn't available",
    "Aanmelden met Google is niet beschikbaar",
  ],
  [
    "Google Play services est absent de ce boîtier (appareil non certifié Android TV)",
    "This box has no Google Play services (not certified for Android TV)",
    "Deze box heeft geen Google Play-services (niet gecertificeerd voor Android TV)",
  ],
  [
    "Non (« Ne plus demander » choisi)",
    "No (you chose “Don't ask again”)",
    "Nee (u koos „Niet meer vragen”)",
  ],
  [
    "Session Google expirée : reconnectez-vous depuis « Compte » dans le menu de gauche",
    "You were signed out of Google: sign in again from “Account” in the menu on the left",
    "U bent afgemeld bij Google: meld u opnieuw aan via „Account” in het menu links",
  ],
  ["Reconnectez-vous à votre compte Google", "Sign in to Google again", "Meld u opnieuw aan bij Google"],
  ["Connectez d'abord votre compte Google", "Sign in to Google first", "Meld u eerst aan bij Google"],

  // What goes wrong, with what helps on a television
  [
    "Identifiant client Google invalide (à envoyer de nouveau depuis un téléphone).",
    "The Google client ID isn't valid (send it again from a phone).",
    "De Google-client-ID is ongeldig (stuur hem opnieuw vanaf een telefoon).",
  ],
  [
    "Identifiant client Google manquant (à envoyer de nouveau depuis un téléphone).",
    "The Google client ID is missing (send it again from a phone).",
    "De Google-client-ID ontbreekt (stuur hem opnieuw vanaf een telefoon).",
  ],
  [
    "Secret client Google manquant (à envoyer de nouveau depuis un téléphone).",
    "The Google client secret is missing (send it again from a phone).",
    "Het Google-clientgeheim ontbreekt (stuur het opnieuw vanaf een telefoon).",
  ],
  [
    "Autorisation Google Drive manquante : déconnectez-vous dans « Compte », puis reconnectez-vous et laissez cochée la case « données de configuration de l'application » chez Google.",
    "Google Drive isn't allowed yet: sign out in “Account”, then sign in again and leave the box for the app's configuration data ticked on Google's page.",
    "Google Drive heeft nog geen toestemming: meld u af in „Account”, meld u opnieuw aan en laat bij Google het vakje voor de configuratiegegevens van de app aangevinkt.",
  ],
  [
    "Connexion Google expirée : déconnectez-vous dans « Compte », puis reconnectez-vous.",
    "You were signed out of Google: sign out in “Account”, then sign in again.",
    "U bent afgemeld bij Google: meld u af in „Account” en daarna opnieuw aan.",
  ],
  [
    "Accès Google Drive refusé ({1}) : déconnectez-vous dans « Compte », puis reconnectez-vous.",
    "Google Drive refused access ({1}): sign out in “Account”, then sign in again.",
    "Google Drive weigert de toegang ({1}): meld u af in „Account” en daarna opnieuw aan.",
  ],
  [
    "Accès Google Drive refusé : déconnectez-vous dans « Compte », puis reconnectez-vous.",
    "Google Drive refused access: sign out in “Account”, then sign in again.",
    "Google Drive weigert de toegang: meld u af in „Account” en daarna opnieuw aan.",
  ],
  [
    "(à envoyer de nouveau depuis un téléphone)",
    "(send it again from a phone)",
    "(stuur opnieuw vanaf een telefoon)",
  ],
  ["(Réglages › Compte, avancé)", "(Settings › Account, advanced)", "(Instellingen › Account, geavanceerd)"],
  ["cliquez sur « Se reconnecter »", "click “Sign in again”", "klik op „Opnieuw aanmelden”"],
  [
    "déconnectez-vous dans « Compte », puis reconnectez-vous",
    "sign out in “Account”, then sign in again",
    "meld u af in „Account” en daarna opnieuw aan",
  ],

  // The account's screen
  [
    "Favoris, reprises et réglages sur tous vos appareils",
    "Favourites, resume points and settings on all your devices",
    "Favorieten, kijkposities en instellingen op al uw toestellen",
  ],
  [
    "Connectez-vous pour retrouver favoris et reprises partout",
    "Sign in to find your favourites and go on watching anywhere",
    "Meld u aan om uw favorieten terug te vinden en overal verder te kijken",
  ],
  ["Compte Google connecté", "Signed in to Google", "Aangemeld bij Google"],
  ["Pas de compte Google connecté", "Not signed in to Google", "Niet aangemeld bij Google"],
  ["Les données restent sur cette TV", "Your data stays on this TV", "Uw gegevens blijven op deze tv"],
  [
    "Les données restent sur cet appareil",
    "Your data stays on this device",
    "Uw gegevens blijven op dit toestel",
  ],
  ["Initiales ou un dessin", "Initials or a drawing", "Initialen of een tekening"],
  ["Votre image", "Your picture", "Uw afbeelding"],
  ["votre image", "your picture", "uw afbeelding"],
  ["initiales", "initials", "initialen"],
  ["photo du compte Google", "photo of the Google account", "foto van het Google-account"],
  ["Vos autres appareils", "Your other devices", "Uw andere toestellen"],
  ["Synchronisation automatique", "Syncs by itself", "Synchroniseert vanzelf"],
  ["Synchronisé à {1}", "Synced at {1}", "Gesynchroniseerd om {1}"],
  ["En cours…", "In progress…", "Bezig…"],
  ["Dernière erreur : {1}", "Last error: {=1}", "Laatste fout: {=1}"],
  ["Dernière synchro : {1}", "Last sync: {1}", "Laatste synchronisatie: {1}"],
  ["Dernière synchronisation : {1}", "Last sync: {1}", "Laatste synchronisatie: {1}"],
  [
    "automatique au démarrage, au retour et après chaque lecture",
    "by itself at start-up, when you come back and after you watch something",
    "vanzelf bij het opstarten, bij terugkeer en na het kijken",
  ],
  [
    "Automatique : au démarrage, au retour, après chaque lecture et toutes les 2 min",
    "By itself: at start-up, when you come back, after you watch something and every 2 min",
    "Vanzelf: bij het opstarten, bij terugkeer, na het kijken en elke 2 min",
  ],
  ["Reverrouiller", "Lock again", "Weer vergrendelen"],
  [
    "Cacher de nouveau le contenu protégé",
    "Hide protected content again",
    "Beschermde inhoud weer verbergen",
  ],
  [
    "Afficher le contenu protégé pendant quelques minutes",
    "Show protected content for a few minutes",
    "Beschermde inhoud enkele minuten tonen",
  ],
  [
    "Renommer, avatar, profil enfant, verrouillage",
    "Name, avatar, kids profile, lock",
    "Naam, avatar, kinderprofiel, vergrendeling",
  ],
  ["Changer ma photo / mon avatar", "Change my photo / avatar", "Mijn foto / avatar wijzigen"],
  ["Changer de profil, en créer un", "Switch profiles or create one", "Van profiel wisselen of er een maken"],
  [
    "Heures regardées, jours, chaînes, films et séries de ce mois",
    "Hours watched, days, channels, films and series this month",
    "Gekeken uren, dagen, zenders, films en series van deze maand",
  ],

  // History
  ["Mon historique", "My history", "Mijn geschiedenis"],
  [
    "Ce que vous avez regardé ces derniers jours",
    "What you watched these last few days",
    "Wat u de laatste dagen bekeek",
  ],
  ["retirer un titre", "remove a title", "een titel verwijderen"],
  ["Rien dans l'historique pour l'instant", "Nothing in your history yet", "Nog niets in uw geschiedenis"],
  ["Retirer de l'historique", "Remove from history", "Uit de geschiedenis verwijderen"],
  ["Et de « Continuer à regarder »", "And from “Continue watching”", "En uit „Verderkijken”"],
  ["Retiré de l'historique", "Removed from history", "Uit de geschiedenis verwijderd"],

  // What follows
  ["Tout récupérer depuis mon compte ?", "Get it all from my account?", "Alles ophalen van mijn account?"],
  [
    "Sources, réglages, listes, favoris, éléments masqués et rappels : la version du compte remplace celle de cette TV quand elles diffèrent.",
    "Sources, settings, lists, favourites, hidden items and reminders: where they differ, the account's version replaces the one on this TV.",
    "Bronnen, instellingen, lijsten, favorieten, verborgen items en herinneringen: waar ze verschillen, vervangt de versie van het account die van deze tv.",
  ],
  [
    "La version de votre compte remplace celle de cette TV quand elles diffèrent",
    "Where they differ, your account's version replaces the one on this TV",
    "Waar ze verschillen, vervangt de versie van uw account die van deze tv",
  ],
  [
    "reprises, favoris, listes, éléments masqués, sources, réglages et rappels suivent sur le PC, le téléphone et la tablette",
    "resume points, favourites, lists, hidden items, sources, settings and reminders follow on the PC, phone and tablet",
    "kijkposities, favorieten, lijsten, verborgen items, bronnen, instellingen en herinneringen volgen op pc, telefoon en tablet",
  ],
  ["Profil suivi : {1}", "Profile followed: {=1}", "Gevolgd profiel: {=1}"],
  [
    "Profil de la version PC dont la TV reprend les données",
    "The profile on the PC whose data this TV uses",
    "Het profiel op de pc waarvan deze tv de gegevens gebruikt",
  ],
  ["Nom de cette TV", "Name of this TV", "Naam van deze tv"],
  [
    "Pour la reconnaître sur vos autres appareils",
    "So that you recognise it on your other devices",
    "Zodat u ze op uw andere toestellen herkent",
  ],
  ["Synchroniser mes sources", "Sync my sources", "Mijn bronnen synchroniseren"],
  [
    "Comptes et listes ajoutés sur un appareil arrivent sur les autres (mots de passe chiffrés)",
    "Accounts and lists added on one device arrive on the others (passwords encrypted)",
    "Accounts en lijsten die u op één toestel toevoegt, komen ook op de andere (wachtwoorden versleuteld)",
  ],
  ["Synchroniser mes réglages", "Sync my settings", "Mijn instellingen synchroniseren"],
  [
    "Langue audio, sauts, épisode suivant, guide…",
    "Audio language, skips, next episode, guide…",
    "Audiotaal, sprongen, volgende aflevering, gids…",
  ],
  ["Même apparence sur toutes mes TV", "Same look on all my TVs", "Dezelfde weergave op al mijn tv's"],
  [
    "Thème, couleur, taille du texte et style de sélection",
    "Theme, colour, text size and selection style",
    "Thema, kleur, tekstgrootte en selectiestijl",
  ],
  ["Messages du compte Google", "Google account messages", "Berichten van het Google-account"],
  [
    "Désactivés par défaut : « regardée sur un autre appareil », « source ajoutée / retirée »",
    "Off unless you turn them on: “watched on another device”, “source added / removed”",
    "Standaard uit: „op een ander toestel bekeken”, „bron toegevoegd / verwijderd”",
  ],
  [
    "Regardée sur un autre appareil : {1} (dans « Vos chaînes »)",
    "Watched on another device: {1} (in “Your channels”)",
    "Op een ander toestel bekeken: {1} (in „Uw zenders”)",
  ],
  [
    "Synchronisé : reprises et favoris mis à jour depuis vos autres appareils",
    "In sync: resume points and favourites updated from your other devices",
    "Gesynchroniseerd: kijkposities en favorieten bijgewerkt vanaf uw andere toestellen",
  ],
  [
    "Synchronisé avec votre compte Google",
    "In sync with your Google account",
    "Gesynchroniseerd met uw Google-account",
  ],
  [
    "Synchronisation impossible : écriture refusée",
    "Couldn't sync: writing refused",
    "Synchroniseren is niet gelukt: schrijven geweigerd",
  ],
  [
    "Rapport envoyé tout seul sur votre PC et votre téléphone (compte Google)",
    "The report goes to your PC and phone by itself (Google account)",
    "Het rapport gaat vanzelf naar uw pc en telefoon (Google-account)",
  ],
  ["aussi lisible par QR code", "can also be read with a QR code", "ook te lezen via QR-code"],
  [
    "Réglage modifié à distance",
    "A setting was changed remotely",
    "Een instelling werd op afstand gewijzigd",
  ],

  // Earlier versions, and all that a box remembers
  [
    "Revenir à l'état du compte d'un des 7 derniers jours",
    "Go back to how the account was on one of the last 7 days",
    "Terug naar het account zoals het op een van de laatste 7 dagen was",
  ],
  ["Copie du jour sur cette TV", "Daily copy on this TV", "Dagelijkse kopie op deze tv"],
  ["Copie de la semaine sur Google Drive", "Weekly copy on Google Drive", "Wekelijkse kopie op Google Drive"],
  ["Revenir à la version du…", "Go back to the version of…", "Terug naar de versie van…"],
  ["Revenir à cette version ?", "Go back to this version?", "Terug naar deze versie?"],
  [
    "Favoris, listes, reprises, sources et réglages du compte reviennent à cet état, sur tous vos appareils.",
    "The account's favourites, lists, resume points, sources and settings go back to how they were then, on all your devices.",
    "Favorieten, lijsten, kijkposities, bronnen en instellingen van het account worden weer zoals toen, op al uw toestellen.",
  ],
  ["Revenir", "Go back", "Teruggaan"],
  ["Retour à cette version…", "Going back to this version…", "Deze versie wordt teruggezet…"],
  ["Version rétablie", "Version restored", "Versie teruggezet"],
  [
    "Impossible de rétablir cette version",
    "Couldn't restore this version",
    "Deze versie kon niet worden teruggezet",
  ],
  [
    "Aucune sauvegarde de box sur Google Drive pour l'instant (une copie est faite chaque semaine)",
    "No box backup on Google Drive yet (one is made every week)",
    "Nog geen back-up van een box op Google Drive (elke week wordt er een gemaakt)",
  ],
  ["Restaurer une box depuis Drive…", "Restore a box from Drive…", "Een box terugzetten vanaf Drive…"],
  [
    "Une sauvegarde complète de la box est faite chaque semaine sur votre Google Drive",
    "A full backup of the box is made on your Google Drive every week",
    "Elke week komt er een volledige back-up van de box op uw Google Drive",
  ],
  ["Restaurer la box du…", "Restore the box of…", "Box terugzetten van…"],
  ["Sauvegarde complète", "Full backup", "Volledige back-up"],
  [
    "Réglages, thèmes, profils, listes et sources de cette sauvegarde remplacent ceux de cette TV. L'application redémarre.",
    "The settings, themes, profiles, lists and sources of this backup replace those of this TV. The app restarts.",
    "De instellingen, thema's, profielen, lijsten en bronnen van deze back-up vervangen die van deze tv. De app start opnieuw.",
  ],
  ["Restauration…", "Restoring…", "Terugzetten…"],
  ["Impossible de lire cette sauvegarde", "Couldn't read this backup", "Deze back-up is niet te lezen"],
  [
    "Une sauvegarde complète de votre box du {1} est sur votre Google Drive : thèmes, réglages TV, profils, listes et sources. Cette TV peut la reprendre telle quelle.",
    "Your Google Drive has a full backup of your box, made on {1}: themes, TV settings, profiles, lists and sources. This TV can use it just as it is.",
    "Op uw Google Drive staat een volledige back-up van uw box van {1}: thema's, tv-instellingen, profielen, lijsten en bronnen. Deze tv kan alles zo overnemen.",
  ],
  [
    "Reprendre les réglages d'une autre box ?",
    "Use the settings of another box?",
    "Instellingen van een andere box overnemen?",
  ],
  ["Non merci", "No thanks", "Nee, bedankt"],
  [
    "Réglages repris : redémarrage…",
    "Settings taken over: restarting…",
    "Instellingen overgenomen: opnieuw starten…",
  ],

  // Fields to fill in
  ["ex. http://exemple.tv:8080", "e.g. http://example.tv:8080", "bv. http://voorbeeld.tv:8080"],
  ["ex. http://exemple.tv:8080/c/", "e.g. http://example.tv:8080/c/", "bv. http://voorbeeld.tv:8080/c/"],
  ["Code couleur, ex. #00b894", "Colour code, e.g. #00b894", "Kleurcode, bv. #00b894"],

  // Checks
  ["Vérification : {1}", "Check: {=1}", "Controle: {=1}"],
  ["Connexion impossible", "Couldn't connect", "Verbinden is niet gelukt"],
  ["Actualisation", "Refreshing", "Vernieuwen"],
  ["Actualisation impossible", "Couldn't refresh", "Vernieuwen is niet gelukt"],
] satisfies readonly Entry[];
