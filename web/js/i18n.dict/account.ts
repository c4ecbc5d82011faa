import type { Entry } from "../lib/translate";

/* The account, what follows between devices, and what devices say of themselves. */
export default [
  // A profile that another device has removed
  ["Garder le profil « {1} » ?", "Keep the profile “{1}”?", "Profiel „{1}” behouden?"],
  [
    "Il a été supprimé sur un autre appareil. Si vous le gardez, il devient un nouveau profil, avec ses favoris et son historique.",
    "It was deleted on another device. If you keep it, it becomes a new profile, with its favourites and history.",
    "Het is op een ander toestel verwijderd. Als u het behoudt, wordt het een nieuw profiel, met zijn favorieten en geschiedenis.",
  ],
  [
    "Le profil « {1} » a été supprimé sur un autre appareil. Vous pourrez le garder quand vous changerez de profil.",
    "The profile “{1}” was deleted on another device. You can keep it when you switch profiles.",
    "Het profiel „{1}” is op een ander toestel verwijderd. U kunt het behouden wanneer u van profiel wisselt.",
  ],

  // Signing in with Google
  ["Se connecter avec Google", "Sign in with Google", "Aanmelden met Google"],
  ["Se reconnecter avec Google", "Sign in with Google again", "Opnieuw aanmelden met Google"],
  ["Se déconnecter", "Sign out", "Afmelden"],
  ["Non connecté", "Not signed in", "Niet aangemeld"],
  ["Connexion annulée", "Sign-in cancelled", "Aanmelden geannuleerd"],
  ["Connexion annulée : {1}", "Sign-in cancelled: {1}", "Aanmelden geannuleerd: {1}"],
  ["Connexion refusée.", "Sign-in refused.", "Aanmelden geweigerd."],
  [
    "Délai dépassé : connexion non terminée.",
    "You weren't signed in: it took too long.",
    "U bent niet aangemeld: het duurde te lang.",
  ],
  [
    "délai dépassé, connexion non terminée",
    "it took too long, you aren't signed in",
    "het duurde te lang, u bent niet aangemeld",
  ],
  ["Google répond « {1} »", "Google answers “{1}”", "Google antwoordt „{1}”"],
  [
    "chez Google, laissez cochée la case « données de configuration de l'application », puis recommencez",
    "on Google's page, leave the box for the app's configuration data ticked, then try again",
    "laat bij Google het vakje voor de configuratiegegevens van de app aangevinkt en probeer opnieuw",
  ],
  [
    "Terminez la connexion dans votre navigateur…",
    "Finish signing in in your browser…",
    "Rond het aanmelden af in uw browser…",
  ],
  ["Connexion Google impossible", "Couldn't sign in with Google", "Aanmelden met Google is niet gelukt"],
  [
    "Connexion Google impossible : {1}",
    "Couldn't sign in with Google: {=1}",
    "Aanmelden met Google is niet gelukt: {=1}",
  ],
  [
    "Google Play services est absent de cet appareil : connexion impossible.",
    "This device has no Google Play services, so you can't sign in.",
    "Dit toestel heeft geen Google Play-services: aanmelden kan niet.",
  ],
  ["Connectez-vous d'abord avec Google", "Sign in with Google first", "Meld u eerst aan met Google"],
  ["Connecté : {1}. Synchronisation…", "Signed in: {1}. Syncing…", "Aangemeld: {1}. Synchroniseren…"],
  [
    "Connecté : compte Google. Synchronisation…",
    "Signed in to Google. Syncing…",
    "Aangemeld bij Google. Synchroniseren…",
  ],
  ["Reconnecter votre compte Google", "Sign in to Google again", "Meld u opnieuw aan bij Google"],
  [
    "La synchronisation ne fonctionne pas : Google Drive n'a pas été autorisé. Reconnectez-vous et laissez toutes les cases cochées chez Google.",
    "Your devices aren't in sync: Google Drive wasn't allowed. Sign in again and leave every box ticked on Google's page.",
    "Uw toestellen worden niet gesynchroniseerd: Google Drive kreeg geen toestemming. Meld u opnieuw aan en laat bij Google alle vakjes aangevinkt.",
  ],
  [
    "Reconnectez-vous une fois pour afficher votre prénom et la photo de votre compte (avatar, « Bonsoir … »). Chez Google, laissez toutes les cases cochées.",
    "Sign in once more to see your first name and your account's photo (avatar, “Good evening …”). Leave every box ticked on Google's page.",
    "Meld u één keer opnieuw aan om uw voornaam en de foto van uw account te zien (avatar, „Goedenavond …”). Laat bij Google alle vakjes aangevinkt.",
  ],
  ["Compte reconnecté", "Signed in again", "Opnieuw aangemeld"],
  [
    "Session Google expirée : vos appareils ne sont plus synchronisés",
    "You were signed out of Google: your devices are no longer in sync",
    "U bent afgemeld bij Google: uw toestellen worden niet meer gesynchroniseerd",
  ],
  [
    "Votre projet Google est en mode « Test » : il vous déconnectera dans {#1} jour. Publiez-le (« En production ») pour rester connecté.",
    "Your Google project is in “Testing” mode: it will sign you out in {1} day. Publish it (“In production”) to stay signed in.",
    "Uw Google-project staat in de modus „Testen”: over {1} dag wordt u afgemeld. Publiceer het („In productie”) om aangemeld te blijven.",
  ],
  [
    "Votre projet Google est en mode « Test » : il vous déconnectera dans {#1} jours. Publiez-le (« En production ») pour rester connecté.",
    "Your Google project is in “Testing” mode: it will sign you out in {1} days. Publish it (“In production”) to stay signed in.",
    "Uw Google-project staat in de modus „Testen”: over {1} dagen wordt u afgemeld. Publiceer het („In productie”) om aangemeld te blijven.",
  ],
  [
    "Compte Google déconnecté. Vos données restent sur cet appareil.",
    "Signed out of Google. Your data stays on this device.",
    "Afgemeld bij Google. Uw gegevens blijven op dit toestel.",
  ],

  // The client of one's own project
  ["Le saisir", "Enter it", "Invoeren"],
  ["Saisir l'identifiant", "Enter the ID", "ID invoeren"],
  [
    "Identifiant client Google manquant (Réglages › Compte, avancé).",
    "The Google client ID is missing (Settings › Account, advanced).",
    "De Google-client-ID ontbreekt (Instellingen › Account, geavanceerd).",
  ],
  [
    "Identifiant client Google manquant (voir ci-dessous).",
    "The Google client ID is missing (see below).",
    "De Google-client-ID ontbreekt (zie hieronder).",
  ],
  [
    "Identifiant client Google invalide (Réglages › Compte, avancé).",
    "The Google client ID isn't valid (Settings › Account, advanced).",
    "De Google-client-ID is ongeldig (Instellingen › Account, geavanceerd).",
  ],
  [
    "Secret client Google manquant (Réglages › Compte, avancé).",
    "The Google client secret is missing (Settings › Account, advanced).",
    "Het Google-clientgeheim ontbreekt (Instellingen › Account, geavanceerd).",
  ],

  // What goes wrong with Google
  [
    "Session expirée : reconnectez-vous.",
    "You were signed out: sign in again.",
    "U bent afgemeld: meld u opnieuw aan.",
  ],
  [
    "Activez « Google Drive API » dans le projet Google Cloud.",
    "Turn on “Google Drive API” in the Google Cloud project.",
    "Schakel „Google Drive API” in bij het Google Cloud-project.",
  ],
  [
    "Votre Google Drive est plein : libérez de la place, la synchronisation reprendra d'elle-même.",
    "Your Google Drive is full: free some space, and sync goes on by itself.",
    "Uw Google Drive is vol: maak plaats, dan gaat het synchroniseren vanzelf verder.",
  ],
  [
    "Autorisation Google Drive manquante : cliquez sur « Se reconnecter » et laissez cochée la case « données de configuration de l'application » chez Google.",
    "Google Drive isn't allowed yet: click “Sign in again” and leave the box for the app's configuration data ticked on Google's page.",
    "Google Drive heeft nog geen toestemming: klik op „Opnieuw aanmelden” en laat bij Google het vakje voor de configuratiegegevens van de app aangevinkt.",
  ],
  [
    "Autorisation Google Drive manquante : reconnectez-vous et laissez cochée la case « données de configuration de l'application ».",
    "Google Drive isn't allowed yet: sign in again and leave the box for the app's configuration data ticked.",
    "Google Drive heeft nog geen toestemming: meld u opnieuw aan en laat het vakje voor de configuratiegegevens van de app aangevinkt.",
  ],
  [
    "Google Drive est momentanément saturé : nouvel essai automatique dans quelques minutes.",
    "Google Drive is busy right now: trying again by itself in a few minutes.",
    "Google Drive heeft het nu te druk: over enkele minuten volgt vanzelf een nieuwe poging.",
  ],
  [
    "Connexion Google expirée : cliquez sur « Se reconnecter ».",
    "You were signed out of Google: click “Sign in again”.",
    "U bent afgemeld bij Google: klik op „Opnieuw aanmelden”.",
  ],
  [
    "Google demande une nouvelle autorisation : reconnectez-vous.",
    "Google asks for your permission again: sign in again.",
    "Google vraagt opnieuw uw toestemming: meld u opnieuw aan.",
  ],
  [
    "Accès Google Drive refusé ({1}) : cliquez sur « Se reconnecter ».",
    "Google Drive refused access ({1}): click “Sign in again”.",
    "Google Drive weigert de toegang ({1}): klik op „Opnieuw aanmelden”.",
  ],
  [
    "Accès Google Drive refusé : cliquez sur « Se reconnecter ».",
    "Google Drive refused access: click “Sign in again”.",
    "Google Drive weigert de toegang: klik op „Opnieuw aanmelden”.",
  ],
  [
    "Réponse inattendue de Google Drive : réessayez.",
    "Google Drive gave an unexpected answer: try again.",
    "Google Drive gaf een onverwacht antwoord: probeer opnieuw.",
  ],
  [
    "Réponse inattendue de Google : réessayez.",
    "Google gave an unexpected answer: try again.",
    "Google gaf een onverwacht antwoord: probeer opnieuw.",
  ],
  [
    "Google n'a pas fourni d'autorisation durable : réessayez.",
    "Google gave no lasting permission: try again.",
    "Google gaf geen blijvende toestemming: probeer opnieuw.",
  ],
  ["Réseau indisponible", "No network", "Geen netwerk"],
  ["Erreur {1}", "Error {1}", "Fout {1}"],

  // The account's button and screens
  ["Compte Google : {1}", "Google account: {1}", "Google-account: {1}"],
  ["synchronisé", "in sync", "gesynchroniseerd"],
  ["Synchronisé", "In sync", "Gesynchroniseerd"],
  ["compte Google", "Google account", "Google-account"],
  ["compte Google non connecté", "not signed in to Google", "niet aangemeld bij Google"],
  ["non connecté", "not signed in", "niet aangemeld"],
  ["Pourquoi se connecter ?", "Why sign in?", "Waarom aanmelden?"],
  ["Réglages du compte", "Account settings", "Accountinstellingen"],
  ["Retrouvez tout, partout", "Everything, everywhere", "Alles, overal"],
  [
    "Connectez-vous avec votre compte Google : vos films, séries et chaînes reprennent exactement là où vous vous êtes arrêté, sur votre PC, votre téléphone, votre tablette et votre TV.",
    "Sign in with your Google account: your films, series and channels go on exactly where you stopped, on your PC, phone, tablet and TV.",
    "Meld u aan met uw Google-account: uw films, series en zenders gaan precies verder waar u gestopt was, op uw pc, telefoon, tablet en tv.",
  ],
  [
    "Reprises, chaînes récentes, favoris, listes et sources sont enregistrés dans votre propre Google Drive, dans un dossier caché réservé à Vyn TV. Rien n'est envoyé ailleurs. Sur un nouvel appareil, il suffit de se connecter : vos sources y viennent d'elles-mêmes.",
    "What you were watching, recent channels, favourites, lists and sources are kept in your own Google Drive, in a hidden folder for Vyn TV alone. Nothing is sent anywhere else. On a new device, just sign in: your sources come along by themselves.",
    "Waar u gebleven was, recente zenders, favorieten, lijsten en bronnen worden bewaard in uw eigen Google Drive, in een verborgen map voor Vyn TV alleen. Niets gaat ergens anders heen. Op een nieuw toestel hoeft u zich alleen aan te melden: uw bronnen komen vanzelf mee.",
  ],
  [
    "Proposer la connexion au démarrage",
    "Offer to sign in at start-up",
    "Aanmelden voorstellen bij het opstarten",
  ],
  ["Ne plus demander", "Don't ask again", "Niet meer vragen"],
  [
    "Vous pourrez vous connecter avec le bouton Profil, en haut",
    "You can still sign in with the Profile button at the top",
    "U kunt u later nog aanmelden met de knop Profiel bovenaan",
  ],
  [
    "Connectez-vous avec votre compte Google : films, séries et chaînes reprennent là où vous vous êtes arrêté, sur tous vos appareils. Les données sont rangées dans un dossier caché de votre Google Drive, réservé à Vyn TV. Vos sources, réglages, listes, catégories masquées et rappels suivent aussi : sur un nouvel appareil, il suffit de se connecter.",
    "Sign in with your Google account: films, series and channels go on where you stopped, on all your devices. The data is kept in a hidden folder of your Google Drive, for Vyn TV alone. Your sources, settings, lists, hidden categories and reminders come along too: on a new device, signing in is all it takes.",
    "Meld u aan met uw Google-account: films, series en zenders gaan verder waar u gestopt was, op al uw toestellen. De gegevens staan in een verborgen map van uw Google Drive, voor Vyn TV alleen. Uw bronnen, instellingen, lijsten, verborgen categorieën en herinneringen volgen ook: op een nieuw toestel hoeft u zich alleen aan te melden.",
  ],
  ["Tout récupérer depuis mon compte", "Get it all from my account", "Alles ophalen van mijn account"],
  [
    "Sources, réglages, listes, favoris, éléments masqués et rappels : la version de votre compte Google remplace celle de cet appareil quand elles diffèrent.",
    "Sources, settings, lists, favourites, hidden items and reminders: where they differ, your Google account's version replaces the one on this device.",
    "Bronnen, instellingen, lijsten, favorieten, verborgen items en herinneringen: waar ze verschillen, vervangt de versie van uw Google-account die van dit toestel.",
  ],
  ["Récupérer", "Get it all", "Ophalen"],
  [
    "Synchronisation automatique : au démarrage, toutes les minutes, au retour dans l'application et après chaque changement",
    "Syncs by itself: at start-up, every minute, when you come back to the app and after each change",
    "Synchroniseert vanzelf: bij het opstarten, elke minuut, als u terugkomt in de app en na elke wijziging",
  ],
  ["dernière : {1}", "last: {1}", "laatste: {1}"],
  ["dernière fois {1}", "last time {1}", "laatst op {1}"],
  [
    "La synchronisation ne fonctionne pas sur cet appareil",
    "Sync isn't working on this device",
    "Synchroniseren lukt niet op dit toestel",
  ],
  ["Nom affiché à l'accueil", "Name on the home screen", "Naam op het startscherm"],
  [
    "« Bonsoir … » : vide = prénom du compte Google ({1})",
    "“Good evening …”: leave empty for the Google account's first name ({1})",
    "„Goedenavond …”: laat leeg voor de voornaam van het Google-account ({1})",
  ],
  [
    "« Bonsoir … » : vide = prénom du compte Google",
    "“Good evening …”: leave empty for the Google account's first name",
    "„Goedenavond …”: laat leeg voor de voornaam van het Google-account",
  ],
  ["ex. Vyn", "e.g. Vyn", "bv. Vyn"],
  [
    "L'accueil vous dira « … {1} »",
    "The home screen will greet you as “… {1}”",
    "Het startscherm begroet u als „… {1}”",
  ],
  [
    "Prénom du compte Google utilisé",
    "Using the Google account's first name",
    "De voornaam van het Google-account wordt gebruikt",
  ],
  ["Profils…", "Profiles…", "Profielen…"],
  ["Nom de cet appareil", "Name of this device", "Naam van dit toestel"],
  ["ex. PC du salon", "e.g. Living-room PC", "bv. Pc in de woonkamer"],
  [
    "Pour le reconnaître sur vos autres appareils.",
    "So that you recognise it on your other devices.",
    "Zodat u het op uw andere toestellen herkent.",
  ],
  [
    "Synchroniser mes sources (mots de passe chiffrés)",
    "Sync my sources (passwords encrypted)",
    "Mijn bronnen synchroniseren (wachtwoorden versleuteld)",
  ],
  [
    "Messages du compte (« regardée sur un autre appareil », « source ajoutée / retirée »)",
    "Account messages (“watched on another device”, “source added / removed”)",
    "Berichten van het account („op een ander toestel bekeken”, „bron toegevoegd / verwijderd”)",
  ],
  [
    "Synchroniser aussi mes réglages (langue audio, sous-titres, sauts, guide…)",
    "Sync my settings too (audio language, subtitles, skips, guide…)",
    "Ook mijn instellingen synchroniseren (audiotaal, ondertitels, sprongen, gids…)",
  ],
  [
    "Même apparence sur mes PC et téléphones (thème, couleurs, police, arrondis)",
    "Same look on my PCs and phones (theme, colours, font, corners)",
    "Dezelfde weergave op mijn pc's en telefoons (thema, kleuren, lettertype, hoeken)",
  ],
  ["Appareils synchronisés", "Devices in sync", "Gesynchroniseerde toestellen"],
  ["(cet appareil)", "(this device)", "(dit toestel)"],
  ["à l'instant", "just now", "zonet"],
  ["il y a {#1} min", "{1} min ago", "{1} min geleden"],
  ["il y a {#1} h", "{1} h ago", "{1} u geleden"],
  ["il y a {#1} j", "{1} d ago", "{1} d geleden"],
  ["Récupération de vos sources…", "Getting your sources…", "Uw bronnen worden opgehaald…"],
  [
    "Ce compte n'a pas encore de source : ajoutez la vôtre ici.",
    "This account has no source yet: add yours here.",
    "Dit account heeft nog geen bron: voeg de uwe hier toe.",
  ],
  ["PC Windows", "Windows PC", "Windows-pc"],

  // Notices of the account
  [
    "Synchronisé : reprises, chaînes et favoris mis à jour depuis vos autres appareils",
    "In sync: resume points, channels and favourites updated from your other devices",
    "Gesynchroniseerd: kijkposities, zenders en favorieten bijgewerkt vanaf uw andere toestellen",
  ],
  ["Compte synchronisé", "Account in sync", "Account gesynchroniseerd"],
  [
    "Sources et réglages vérifiés. Favoris et reprises suivront dès qu'une source répondra.",
    "Sources and settings checked. Favourites and resume points will follow as soon as a source answers.",
    "Bronnen en instellingen gecontroleerd. Favorieten en kijkposities volgen zodra een bron antwoordt.",
  ],
  [
    "Aucune source n'est venue de votre compte : ajoutez-en une pour commencer.",
    "No source came from your account: add one to begin.",
    "Er kwam geen bron uit uw account: voeg er een toe om te beginnen.",
  ],
  [
    "Synchronisation remise : réessayez dans un instant",
    "Sync postponed: try again in a moment",
    "Synchronisatie uitgesteld: probeer het zo dadelijk opnieuw",
  ],
  [
    "Vyn TV est ouvert dans une autre fenêtre : c'est elle qui synchronise",
    "Vyn TV is open in another window: that one syncs",
    "Vyn TV is in een ander venster geopend: dat synchroniseert",
  ],
  ["Synchronisation terminée", "Sync finished", "Synchronisatie voltooid"],
  ["Synchronisation impossible : {1}", "Couldn't sync: {=1}", "Synchroniseren is niet gelukt: {=1}"],
  [
    "Regardée sur un autre appareil : {1}",
    "Watched on another device: {1}",
    "Op een ander toestel bekeken: {1}",
  ],
  [
    "Nouveau rapport reçu de {1} : Réglages › Diagnostic",
    "New report from {1}: Settings › Diagnostics",
    "Nieuw rapport van {1}: Instellingen › Diagnose",
  ],
  [
    "Nouveau rapport reçu de la TV : Réglages › Diagnostic",
    "New report from the TV: Settings › Diagnostics",
    "Nieuw rapport van de tv: Instellingen › Diagnose",
  ],
  [
    "Rapport demandé depuis le panel",
    "Report asked for from the panel",
    "Rapport gevraagd vanuit het paneel",
  ],
  ["Message de Vyn TV", "Message from Vyn TV", "Bericht van Vyn TV"],

  // Earlier versions
  ["Versions précédentes…", "Earlier versions…", "Eerdere versies…"],
  ["Revenir à une version précédente", "Go back to an earlier version", "Terug naar een eerdere versie"],
  ["Revenir à cette version", "Go back to this version", "Terug naar deze versie"],
  [
    "Favoris, listes, reprises, sources et réglages du compte reviennent à leur état du {1}, sur tous vos appareils.",
    "The account's favourites, lists, resume points, sources and settings go back to how they were on {1}, on all your devices.",
    "Favorieten, lijsten, kijkposities, bronnen en instellingen van het account worden weer zoals op {1}, op al uw toestellen.",
  ],
  ["Version du {1} rétablie", "Back to the version of {1}", "Versie van {1} teruggezet"],
  ["Impossible : {1}", "Not possible: {=1}", "Niet mogelijk: {=1}"],
  ["écriture refusée", "writing refused", "schrijven geweigerd"],
  ["copie vide", "empty copy", "lege kopie"],
  ["copie illisible", "unreadable copy", "onleesbare kopie"],
  [
    "une synchronisation est en cours, réessayez dans un instant",
    "a synchronisation is in progress, try again in a moment",
    "er loopt een synchronisatie, probeer het zo opnieuw",
  ],
  ["Copies du jour (cet appareil)", "Daily copies (this device)", "Dagelijkse kopieën (dit toestel)"],
  [
    "Copies de la semaine (Google Drive)",
    "Weekly copies (Google Drive)",
    "Wekelijkse kopieën (Google Drive)",
  ],
  [
    "Aucune version précédente pour l'instant (une copie est gardée chaque jour)",
    "No earlier version yet (a copy is kept every day)",
    "Nog geen eerdere versie (elke dag wordt een kopie bewaard)",
  ],

  // Going on on another device
  ["Continuer sur…", "Continue on…", "Verderkijken op…"],
  ["Rien en cours de lecture", "Nothing is playing", "Er speelt niets"],
  ["Lecture envoyée sur « {1} »", "Now playing on “{1}”", "Speelt nu op „{1}”"],
  [
    "« {1} » ne répond pas : même Wi-Fi ? application ouverte ?",
    "“{1}” doesn't answer: same Wi-Fi? Is the app open?",
    "„{1}” antwoordt niet: zelfde wifi? App geopend?",
  ],
  ["Disponible dans l'application", "Available in the app", "Beschikbaar in de app"],
  [
    "Aucun autre appareil trouvé : connectez le même compte Google sur la TV (la télécommande s'active toute seule), puis réessayez",
    "No other device found: sign in with the same Google account on the TV (the remote turns on by itself), then try again",
    "Geen ander toestel gevonden: meld u op de tv aan met hetzelfde Google-account (de afstandsbediening gaat vanzelf aan) en probeer opnieuw",
  ],
  ["{1} (téléphone)", "{1} (phone)", "{1} (telefoon)"],
  ["(téléphone)", "(phone)", "(telefoon)"],

  // Trakt
  ["Connecter Trakt", "Sign in to Trakt", "Aanmelden bij Trakt"],
  ["Ouvrez", "Open", "Open"],
  ["(ou scannez le code)", "(or scan the code)", "(of scan de code)"],
  ["Tapez ce code :", "Enter this code:", "Voer deze code in:"],
  ["En attente de validation…", "Waiting for you to confirm…", "Wachten op uw bevestiging…"],
  ["Ouvrir la page", "Open the page", "Pagina openen"],
  [
    "Collez d'abord l'identifiant et le secret de votre application Trakt (trakt.tv › Settings › Your API Apps)",
    "First paste the Client ID and Secret of your Trakt application (trakt.tv › Settings › Your API Apps)",
    "Plak eerst de Client ID en Secret van uw Trakt-app (trakt.tv › Settings › Your API Apps)",
  ],
  ["Connecté ✔", "Signed in ✔", "Aangemeld ✔"],
  [
    "Trakt connecté : vos films et épisodes vus y seront ajoutés",
    "Signed in to Trakt: the films and episodes you watch will be added there",
    "Aangemeld bij Trakt: films en afleveringen die u bekijkt, komen er vanzelf bij",
  ],
  ["Trakt déconnecté", "Signed out of Trakt", "Afgemeld bij Trakt"],
  ["Connectez d'abord Trakt", "Sign in to Trakt first", "Meld u eerst aan bij Trakt"],
  [
    "Trakt : {1} titres ajoutés à « À voir plus tard »",
    "Trakt: {1} added to “Watch later”",
    "Trakt: {1} toegevoegd aan „Later kijken”",
  ],
  [
    "Trakt : {1} titre ajouté à « À voir plus tard »",
    "Trakt: {1} added to “Watch later”",
    "Trakt: {1} toegevoegd aan „Later kijken”",
  ],
  ["{1} absents de vos listes", "{1} not in your lists", "{1} niet in uw lijsten"],
  ["{1} absent de vos listes", "{1} not in your lists", "{1} niet in uw lijsten"],
  ["Trakt : erreur {1}", "Trakt: error {1}", "Trakt: fout {1}"],
  ["Trakt : réponse illisible", "Trakt: unreadable answer", "Trakt: onleesbaar antwoord"],
  [
    "identifiant d'application Trakt refusé",
    "Trakt refused the application ID",
    "Trakt weigert de ID van de app",
  ],
  ["Trakt injoignable ({1})", "Trakt can't be reached ({1})", "Trakt is niet bereikbaar ({1})"],
  ["connexion refusée sur Trakt", "signing in was refused on Trakt", "aanmelden werd op Trakt geweigerd"],
  ["code expiré : recommencez", "the code has expired: start again", "de code is verlopen: begin opnieuw"],
  ["Trakt non connecté", "not signed in to Trakt", "niet aangemeld bij Trakt"],

  // Recordings that went wrong, as the host tells it
  [
    "« {1} » n'a pas pu être enregistré : {2}",
    "“{1}” couldn't be recorded: {=2}",
    "„{1}” kon niet worden opgenomen: {=2}",
  ],
  [
    "La suite de « {1} » n'a pas pu être enregistrée : {2}",
    "The rest of “{1}” couldn't be recorded: {=2}",
    "De rest van „{1}” kon niet worden opgenomen: {=2}",
  ],
  [
    "Rien n'a pu être enregistré de « {1} ».",
    "Nothing of “{1}” could be recorded.",
    "Van „{1}” kon niets worden opgenomen.",
  ],
  [
    "« {1} » n'a pas pu être téléchargé.",
    "“{1}” could not be downloaded.",
    "„{1}” kon niet worden gedownload.",
  ],
  [
    "« {1} » : il manque environ {#2} min d'image et de son.",
    "“{1}”: about {2} min of picture and sound are missing.",
    "„{1}”: ongeveer {2} min beeld en geluid ontbreken.",
  ],
  [
    "Ce disque ne prend aucun fichier de plus de 4 Go : choisissez un autre dossier pour « {1} ».",
    "This disk takes no file larger than 4 GB: choose another folder for “{1}”.",
    "Deze schijf neemt geen bestand van meer dan 4 GB: kies een andere map voor „{1}”.",
  ],
  [
    "{1} « {2} » est enregistré dans {3}.",
    "{=1} “{2}” is being recorded in {3}.",
    "{=1} „{2}” wordt opgenomen in {3}.",
  ],

  // What a device can do
  ["Services Google", "Google services", "Google-services"],
  [
    "présents (connexion Google, Chromecast)",
    "present (signing in with Google, Chromecast)",
    "aanwezig (aanmelden met Google, Chromecast)",
  ],
  [
    "absents : la connexion Google et le Chromecast ne sont pas disponibles sur cet appareil",
    "missing: signing in with Google and Chromecast aren't available on this device",
    "ontbreken: aanmelden met Google en Chromecast kunnen niet op dit toestel",
  ],
  ["Chromecast", "Chromecast", "Chromecast"],
  [
    "disponible (bouton dans le lecteur)",
    "available (button in the player)",
    "beschikbaar (knop in de speler)",
  ],
  [
    "aucune reconnaissance vocale sur cet appareil",
    "no speech recognition on this device",
    "geen spraakherkenning op dit toestel",
  ],
  [
    "Rangée « Continuer à regarder » de Google TV",
    "“Continue watching” row of Google TV",
    "Rij „Verderkijken” van Google TV",
  ],
  ["non prise en charge par ce boîtier", "not supported by this box", "niet ondersteund door deze box"],
  ["non prise en charge", "not supported", "niet ondersteund"],
  ["Notifications", "Notifications", "Meldingen"],
  [
    "autorisées (rappels, son en arrière-plan)",
    "allowed (reminders, background sound)",
    "toegestaan (herinneringen, geluid op de achtergrond)",
  ],
  [
    "refusées : rappels et lecture en arrière-plan sans notification — autorisez-les dans les réglages Android",
    "refused: no notices for reminders and background playback — allow them in the Android settings",
    "geweigerd: geen meldingen voor herinneringen en afspelen op de achtergrond — sta ze toe in de Android-instellingen",
  ],
  ["Coffre-fort des mots de passe", "Password safe", "Wachtwoordkluis"],
  ["{1} de mémoire", "{=1} of memory", "{=1} geheugen"],
  ["{1} de mémoire (faible)", "{=1} of memory (low)", "{=1} geheugen (weinig)"],
  ["Décodage vidéo matériel", "Hardware video decoding", "Hardwarematige videodecodering"],
  [
    "aucun décodeur matériel détecté (décodage logiciel, plus lent)",
    "no hardware decoder found (software decoding, slower)",
    "geen hardwaredecoder gevonden (softwarematig decoderen, trager)",
  ],
  ["HEVC / H.265", "HEVC / H.265", "HEVC / H.265"],
  ["Chaînes HEVC / 4K", "HEVC / 4K channels", "HEVC- / 4K-zenders"],
  [
    "pas de décodeur HEVC matériel : ces chaînes peuvent saccader",
    "no hardware HEVC decoder: these channels may stutter",
    "geen hardwaredecoder voor HEVC: deze zenders kunnen haperen",
  ],
  ["Son Dolby (AC3 / E-AC3)", "Dolby sound (AC3 / E-AC3)", "Dolby-geluid (AC3 / E-AC3)"],
  ["lu par l'appareil", "played by the device", "afgespeeld door het toestel"],
  [
    "converti par le lecteur (fonctionne, un peu plus de calcul)",
    "converted by the player (works, with a little more effort)",
    "omgezet door de speler (werkt, vraagt iets meer rekenwerk)",
  ],
  ["Espace libre", "Free space", "Vrije ruimte"],
  ["{1} Mb/s annoncés", "{1} Mb/s announced", "{1} Mb/s opgegeven"],
  ["proxy : {1}", "proxy: {1}", "proxy: {1}"],
  ["Changement de chaîne", "Changing channel", "Van zender wisselen"],
  ["Lancement d'un film", "Starting a film", "Een film starten"],
  ["Image la plus lente des menus", "Slowest frame of the menus", "Traagste beeld van de menu's"],
  ["Coupures de lecture", "Playback drop-outs", "Onderbrekingen bij het afspelen"],
  ["Mise à jour du guide", "Updating the guide", "Gids bijwerken"],
  [
    "Bande-annonce de fond (apparition)",
    "Background trailer (appearing)",
    "Trailer op de achtergrond (verschijnen)",
  ],
  [
    "Vrai accueil prêt (après l'image de démarrage)",
    "Real home screen ready (after the start-up picture)",
    "Echt startscherm klaar (na het opstartbeeld)",
  ],
  [
    "Grande liste prête (tout utilisable)",
    "Large list ready (everything usable)",
    "Grote lijst klaar (alles bruikbaar)",
  ],

  [
    "{1} : {2} en moyenne (dernier {3}, {4} mesures)",
    "{=1}: {2} on average (last {3}, {4} times measured)",
    "{=1}: gemiddeld {2} (laatste {3}, {4} metingen)",
  ],
  [
    "{1} : {2} en moyenne (dernier {3}, {4} mesure)",
    "{=1}: {2} on average (last {3}, {4} time measured)",
    "{=1}: gemiddeld {2} (laatste {3}, {4} meting)",
  ],
  ["Aucune mesure pour l'instant.", "Nothing measured yet.", "Nog niets gemeten."],

  // Numbers
  ["{#1} secondes", "{1} seconds", "{1} seconden"],
  ["{#1} ans", "{1} years", "{1} jaar"],
  ["1 jour", "1 day", "1 dag"],
  ["{1} regardées en un jour.", "{=1} watched in one day.", "{=1} gekeken op één dag."],
  ["{#1} connexion", "{1} connection", "{1} verbinding"],
  ["{#1} connexions", "{1} connections", "{1} verbindingen"],

  // Words that stand before or after others
  ["{1} :", "{=1}:", "{=1}:"],
  ["fournisseur", "provider", "aanbieder"],
  ["Active", "Active", "Actief"],
  [
    "http://hote:port  ou  socks5://hote:port",
    "http://host:port  or  socks5://host:port",
    "http://host:poort  of  socks5://host:poort",
  ],
  ["Maj+{1}", "Shift+{1}", "Shift+{1}"],
  ["Actualiser maintenant : Actualiser", "Refresh now", "Nu vernieuwen"],

  // Where plots come from
  ["clé API refusée", "API key refused", "API-sleutel geweigerd"],
  ["réponse inattendue", "unexpected answer", "onverwacht antwoord"],
  ["trop lent", "too slow", "te traag"],
  ["{1} : aucun résultat", "{=1}: no results", "{=1}: geen resultaten"],
  [
    "{1} : aucune fiche trouvée dans la page",
    "{=1}: nothing found on the page",
    "{=1}: niets gevonden op de pagina",
  ],
  [
    "{1} : aucune fiche trouvée dans la page (bloquée ou modifiée ?)",
    "{=1}: nothing found on the page (blocked or changed?)",
    "{=1}: niets gevonden op de pagina (geblokkeerd of gewijzigd?)",
  ],
  ["{1} : trop lent", "{=1}: too slow", "{=1}: te traag"],
  ["{1} : réponse inattendue", "{=1}: unexpected answer", "{=1}: onverwacht antwoord"],
  [
    "{1} (nouvel essai dans quelques minutes)",
    "{=1} (trying again in a few minutes)",
    "{=1} (over enkele minuten een nieuwe poging)",
  ],
  ["aucune fiche trouvée dans la page", "nothing found on the page", "niets gevonden op de pagina"],
  [
    "aucune fiche trouvée dans la page (bloquée ou modifiée ?)",
    "nothing found on the page (blocked or changed?)",
    "niets gevonden op de pagina (geblokkeerd of gewijzigd?)",
  ],
  ["Autres versions", "Other versions", "Andere versies"],
  ["TMDB (site)", "TMDB (website)", "TMDB (website)"],
  ["TMDB : {1}", "TMDB: {=1}", "TMDB: {=1}"],
  ["TMDB injoignable", "TMDB can't be reached", "TMDB is niet bereikbaar"],
  ["page sans résultat ({#1} o)", "page without results ({1} B)", "pagina zonder resultaten ({1} B)"],
  [
    "{#1} fiches, aucune pour ce titre",
    "{1} pages, none for this title",
    "{1} pagina's, geen voor deze titel",
  ],
  ["Wikipédia", "Wikipedia", "Wikipedia"],
  ["Wikipédia EN", "Wikipedia EN", "Wikipedia EN"],
] satisfies readonly Entry[];
