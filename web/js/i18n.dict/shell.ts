import type { Entry } from "../lib/translate";

/* The shell of the PC face: lists, menus, guide window, notices; sources, accounts, the lock. */

export default [
  // The host's page
  [
    "Vyn TV ne répond plus : relancez-le.",
    "Vyn TV has stopped responding: restart it.",
    "Vyn TV reageert niet meer: start het opnieuw.",
  ],
  ["connexion coupée", "connection lost", "verbinding verbroken"],
  ["dossier Téléchargements", "the Downloads folder", "de map Downloads"],

  // My subscription
  [
    "Les informations viennent de votre fournisseur. Une connexion utilisée peut être celle de cet appareil.",
    "This information comes from your provider. A connection in use may be this device's own.",
    "Deze informatie komt van uw aanbieder. Een gebruikte verbinding kan die van dit toestel zijn.",
  ],
  [
    "Aucune source. Ajoutez votre abonnement pour voir son état ici.",
    "No sources. Add your subscription to see its status here.",
    "Geen bronnen. Voeg uw abonnement toe om de status hier te zien.",
  ],
  ["Portail MAG", "MAG portal", "MAG-portaal"],
  ["état du dernier chargement", "as of the last load", "toestand bij het laatste laden"],
  ["Expiration", "Expires", "Vervaldatum"],
  ["Connexions", "Connections", "Verbindingen"],
  ["Serveur", "Server", "Server"],
  ["Contenu", "Content", "Inhoud"],

  // The player
  ["Mode            {1}", "Mode            {=1}", "Modus           {=1}"],
  ["État            {1}", "State           {1}", "Toestand        {1}"],
  ["Résolution      {1}", "Resolution      {1}", "Resolutie       {1}"],
  ["Tampon          {1}", "Buffer          {1}", "Buffer          {1}"],
  ["Débit           {1}", "Bit rate        {1}", "Bitsnelheid     {1}"],
  ["Images perdues  {1}/{2}", "Dropped frames  {1}/{2}", "Beeldverlies    {1}/{2}"],
  [
    "Reconnexions    {#1}   Source {2}/{3}",
    "Reconnections   {1}   Source {2}/{3}",
    "Herverbindingen {1}   Bron {2}/{3}",
  ],
  ["Son décodé      {1}", "Decoded sound   {1}", "Geluid          {1}"],
  [
    "La fenêtre n'a pas pu s'ouvrir : autorisez-la dans votre navigateur",
    "The window couldn't open: allow it in your browser",
    "Het venster kon niet openen: sta het toe in uw browser",
  ],
  ["Échec : {1}", "Failed: {=1}", "Mislukt: {=1}"],
  ["Lecture détachée sur l'autre écran", "Now playing on the other screen", "Speelt nu op het andere scherm"],

  // Downloads
  [
    "Disponible dans l'application (Windows, téléphone, tablette)",
    "Available in the app (Windows, phone, tablet)",
    "Beschikbaar in de app (Windows, telefoon, tablet)",
  ],
  [
    "Téléchargement indisponible pour ce type de source",
    "Downloads aren't available for this kind of source",
    "Downloaden kan niet bij dit soort bron",
  ],
  ["Téléchargement de « {1} » lancé", "Downloading “{1}”", "„{1}” wordt gedownload"],
  [
    "« {1} » sera téléchargé dès qu'une connexion est libre",
    "“{1}” will be downloaded as soon as a connection is free",
    "„{1}” wordt gedownload zodra er een verbinding vrij is",
  ],
  [
    "suivez-le dans Enregistrements › Téléchargements",
    "follow it in Recordings › Downloads",
    "volg het in Opnames › Downloads",
  ],
  [
    "Espace insuffisant sur l'appareil",
    "Not enough space on the device",
    "Niet genoeg ruimte op het toestel",
  ],
  ["Téléchargement impossible", "Download failed", "Downloaden mislukt"],

  // Files dropped on the window
  ["Guide chargé ({#1} programme)", "Guide loaded ({1} programme)", "Gids geladen ({1} programma)"],
  ["Guide chargé ({#1} programmes)", "Guide loaded ({1} programmes)", "Gids geladen ({1} programma's)"],
  ["Guide illisible : {1}", "Can't read the guide: {=1}", "Gids onleesbaar: {=1}"],
  ["Lancez d'abord une lecture", "Play something first", "Speel eerst iets af"],
  ["Type de fichier non reconnu", "Unknown file type", "Onbekend bestandstype"],

  // The bar of the edit mode
  ["Cochez des catégories ou des éléments", "Tick categories or items", "Vink categorieën of items aan"],
  ["catégorie", "category", "categorie"],
  ["élément", "item", "item"],
  ["{#1} catégorie", "{1} category", "{1} categorie"],
  ["{#1} catégories", "{1} categories", "{1} categorieën"],
  ["{#1} élément", "{1} item", "{1} item"],
  ["{#1} éléments", "{1} items", "{1} items"],
  ["{#1} catégorie + {#2} élément", "{1} category + {2} item", "{1} categorie + {2} item"],
  ["{#1} catégorie + {#2} éléments", "{1} category + {2} items", "{1} categorie + {2} items"],
  ["{#1} catégories + {#2} élément", "{1} categories + {2} item", "{1} categorieën + {2} item"],
  ["{#1} catégories + {#2} éléments", "{1} categories + {2} items", "{1} categorieën + {2} items"],
  ["Afficher", "Show", "Tonen"],
  ["Verrouiller", "Lock", "Vergrendelen"],
  ["Désélectionner", "Deselect", "Deselecteren"],
  ["{#1} supprimé", "{1} deleted", "{1} verwijderd"],
  ["{#1} supprimés", "{1} deleted", "{1} verwijderd"],
  ["({#1} supprimé)", "({1} deleted)", "({1} verwijderd)"],
  ["({#1} supprimés)", "({1} deleted)", "({1} verwijderd)"],
  ["{#1} masquée", "{1} hidden", "{1} verborgen"],
  ["{#1} masquées", "{1} hidden", "{1} verborgen"],
  ["({#1} masquée)", "({1} hidden)", "({1} verborgen)"],
  ["({#1} masquées)", "({1} hidden)", "({1} verborgen)"],
  ["Tous les éléments", "All items", "Alle items"],
  ["Restaurer", "Restore", "Herstellen"],
  [
    "Catégories verrouillées (code PIN requis pour y accéder)",
    "Categories locked (the PIN opens them)",
    "Categorieën vergrendeld (de pincode opent ze)",
  ],
  [
    "Supprimer les {#1} éléments sélectionnés ? Ils iront dans la corbeille.",
    "Delete the {1} selected items? They will go to the bin.",
    "De {1} geselecteerde items verwijderen? Ze gaan naar de prullenbak.",
  ],
  [
    "Supprimer l'élément sélectionné ? Il ira dans la corbeille.",
    "Delete the selected item? It will go to the bin.",
    "Het geselecteerde item verwijderen? Het gaat naar de prullenbak.",
  ],
  [
    "{#1} éléments déplacés dans la corbeille",
    "{1} items moved to the bin",
    "{1} items naar de prullenbak verplaatst",
  ],
  [
    "{#1} élément déplacé dans la corbeille",
    "{1} item moved to the bin",
    "{1} item naar de prullenbak verplaatst",
  ],
  ["À suivre {1}", "Up next at {1}", "Hierna om {1}"],

  // Favourites
  ["Ajouté aux favoris", "Added to favourites", "Toegevoegd aan favorieten"],
  ["Retiré des favoris", "Removed from favourites", "Uit favorieten verwijderd"],
  [
    "{#1} éléments retirés des favoris",
    "{1} items removed from favourites",
    "{1} items uit favorieten verwijderd",
  ],
  ["Listes de favoris", "Lists of favourites", "Lijsten met favorieten"],
  ["Nouvelle liste…", "New list…", "Nieuwe lijst…"],
  ["Nouvelle liste de favoris", "New list of favourites", "Nieuwe lijst met favorieten"],
  ["Créer", "Create", "Maken"],
  ["Ex. : Sport, Enfants, Soirée…", "E.g. Sport, Kids, Evening…", "Bv. Sport, Kinderen, Avond…"],
  ["Renommer la liste", "Rename the list", "Naam van de lijst wijzigen"],
  ["Renommer", "Rename", "Naam wijzigen"],

  // The guide of a channel
  [
    "aucun programme pour vos chaînes dans ce fichier",
    "no programmes for your channels in this file",
    "geen programma's voor uw zenders in dit bestand",
  ],
  ["Programme associé", "Guide linked", "Gids gekoppeld"],
  ["Association retirée", "Link removed", "Koppeling verwijderd"],
  [
    "Chargez d'abord le guide des programmes",
    "Load the programme guide first",
    "Laad eerst de programmagids",
  ],
  ["Associer au guide", "Link to the guide", "Aan de gids koppelen"],
  ["Nom de la chaîne dans le guide :", "Name of the channel in the guide:", "Naam van de zender in de gids:"],
  ["Chercher", "Search", "Zoeken"],
  [
    "Aucune chaîne du guide ne correspond à « {1} »",
    "No channel in the guide matches “{1}”",
    "Geen zender in de gids komt overeen met „{1}”",
  ],
  ["Retirer l'association", "Remove the link", "Koppeling verwijderen"],
  ["Guide pour « {1} »", "Guide for “{1}”", "Gids voor „{1}”"],

  // Loading the guide
  ["réponse sans programme", "no programmes in the answer", "antwoord zonder programma's"],
  [
    "en pause (3 échecs de suite, nouvel essai demain)",
    "paused (failed 3 times in a row, trying again tomorrow)",
    "gepauzeerd (3 keer na elkaar mislukt, morgen nieuwe poging)",
  ],
  ["Lien du guide en panne", "Guide link not working", "Gidslink werkt niet"],
  [
    "Le guide « {1} » ne répond plus depuis {#2} jours ({3}).",
    "The guide “{1}” hasn't answered for {2} days ({=3}).",
    "De gids „{1}” antwoordt al {2} dagen niet meer ({=3}).",
  ],
  [
    "Le retirer de « Sources du guide » ?",
    "Remove it from “Guide sources”?",
    "Uit „Gidsbronnen” verwijderen?",
  ],
  ["Retirer", "Remove", "Verwijderen"],
  ["Garder", "Keep", "Behouden"],
  ["Lien du guide retiré", "Guide link removed", "Gidslink verwijderd"],
  ["Ajoutez d'abord le lien du guide.", "Add the guide link first.", "Voeg eerst de gidslink toe."],
  ["Mise à jour du guide…", "Updating the guide…", "Gids bijwerken…"],

  // Guide sources
  ["Désactivée", "Off", "Uit"],
  ["Toutes les heures", "Every hour", "Elk uur"],
  ["Toutes les 2 heures", "Every 2 hours", "Om de 2 uur"],
  ["Toutes les 4 heures", "Every 4 hours", "Om de 4 uur"],
  ["Toutes les 6 heures", "Every 6 hours", "Om de 6 uur"],
  ["Toutes les 12 heures", "Every 12 hours", "Om de 12 uur"],
  ["Une fois par jour", "Once a day", "Eén keer per dag"],
  [
    "(aucune de vos chaînes : lien inutile ?)",
    "(none of your channels: useless link?)",
    "(geen van uw zenders: nutteloze link?)",
  ],
  ["• {1} : {2} / {3} chaîne", "• {1}: {2} / {3} channel", "• {1}: {2} / {3} zender"],
  ["• {1} : {2} / {3} chaînes", "• {1}: {2} / {3} channels", "• {1}: {2} / {3} zenders"],
  [
    "• {1} : {2} / {3} chaînes (aucune de vos chaînes : lien inutile ?)",
    "• {1}: {2} / {3} channels (none of yours: useless link?)",
    "• {1}: {2} / {3} zenders (geen van uw zenders: nutteloze link?)",
  ],
  [
    "• {1} : {2} / {3} chaîne (aucune de vos chaînes : lien inutile ?)",
    "• {1}: {2} / {3} channel (none of yours: useless link?)",
    "• {1}: {2} / {3} zender (geen van uw zenders: nutteloze link?)",
  ],
  ["Dernière mise à jour : {1}", "Last update: {1}", "Laatste update: {1}"],
  ["Guide jamais chargé.", "Guide never loaded.", "Gids nog nooit geladen."],
  [
    "Liens en panne au dernier essai : {1}",
    "Links that failed last time: {1}",
    "Links die de laatste keer niet werkten: {1}",
  ],
  [
    "Lien en panne au dernier essai : {1}",
    "Link that failed last time: {1}",
    "Link die de laatste keer niet werkte: {1}",
  ],
  ["Chargement…", "Loading…", "Laden…"],
  ["Chargement du guide…", "Loading the guide…", "Gids laden…"],
  ["aucun programme pour vos chaînes", "no programmes for your channels", "geen programma's voor uw zenders"],
  [
    "Guides chargés : {#1} chaînes avec programme.",
    "Guides loaded: {1} channels with programmes.",
    "Gidsen geladen: {1} zenders met programma's.",
  ],
  [
    "Guides chargés : {#1} chaîne avec programme.",
    "Guides loaded: {1} channel with programmes.",
    "Gidsen geladen: {1} zender met programma's.",
  ],
  ["Guide chargé ({#1} programme).", "Guide loaded ({1} programme).", "Gids geladen ({1} programma)."],
  ["Guide chargé ({#1} programmes).", "Guide loaded ({1} programmes).", "Gids geladen ({1} programma's)."],
  ["Mettre à jour", "Update", "Bijwerken"],
  [
    "Les guides des comptes Xtream sont chargés automatiquement et fusionnés.",
    "The guides of Xtream accounts are loaded and merged automatically.",
    "De gidsen van Xtream-accounts worden automatisch geladen en samengevoegd.",
  ],
  ["Liens de guide XMLTV, un par ligne", "XMLTV guide links, one per line", "XMLTV-gidslinks, één per regel"],
  ["https://…/guide.xml.gz", "https://…/guide.xml.gz", "https://…/guide.xml.gz"],
  ["Mise à jour automatique", "Automatic update", "Automatisch bijwerken"],
  ["Importer un fichier", "Import a file", "Een bestand importeren"],
  [
    "Déposez un fichier M3U, un guide XML ou des sous-titres",
    "Drop an M3U file, an XML guide or subtitles",
    "Zet hier een M3U-bestand, een XML-gids of ondertitels neer",
  ],
  ["Charger le guide", "Load the guide", "Gids laden"],

  // While something plays
  ["relance au direct", "restarted at the live point", "herstart bij live"],
  ["★ Ajouté aux favoris", "★ Added to favourites", "★ Toegevoegd aan favorieten"],
  ["Enregistrement arrêté", "Recording stopped", "Opname gestopt"],
  ["Espace de stockage insuffisant", "Not enough storage space", "Niet genoeg opslagruimte"],
  ["Impossible de démarrer l'enregistrement", "Couldn't start the recording", "Opname kon niet starten"],
  ["● Enregistrement lancé", "● Recording", "● Opname gestart"],
  [
    "même flux, la lecture continue",
    "same stream, playback goes on",
    "zelfde stream, het afspelen gaat door",
  ],
  ["★ « {1} » ajouté aux favoris", "★ “{1}” added to favourites", "★ „{1}” toegevoegd aan favorieten"],

  // Received from another device
  ["Reçu de {1} : {2}", "Received from {1}: {2}", "Ontvangen van {1}: {2}"],
  ["Reçu : {1}", "Received: {1}", "Ontvangen: {1}"],
  ["Reçu", "Received", "Ontvangen"],
  ["Série", "Series", "Serie"],

  // Lists that the server didn't send
  [
    "« {1} » : {2} sans réponse du serveur — liste précédente gardée",
    "“{1}”: no answer from the server for {=2} – previous list kept",
    "„{1}”: geen antwoord van de server voor {=2} – vorige lijst behouden",
  ],
  [
    "« {1} » : {2} sans réponse du serveur — actualisez la source dans un moment",
    "“{1}”: no answer from the server for {=2} – refresh the source in a moment",
    "„{1}”: geen antwoord van de server voor {=2} – vernieuw de bron zo dadelijk",
  ],
  ["{1} sans réponse", "No answer for {=1}", "Geen antwoord voor {=1}"],
  ["chaînes, films", "channels, films", "zenders, films"],
  ["chaînes, séries", "channels, series", "zenders, series"],
  ["films, séries", "films, series", "films, series"],
  ["chaînes, films, séries", "channels, films, series", "zenders, films, series"],

  // Protected content
  ["Profil enfant : contenu protégé", "Kids profile: protected content", "Kinderprofiel: beschermde inhoud"],
  ["Code PIN requis pour ce contenu", "This content needs the PIN", "Voor deze inhoud is de pincode nodig"],
  [
    "Contenu protégé déverrouillé pendant {#1} min",
    "Protected content unlocked for {1} min",
    "Beschermde inhoud {1} min ontgrendeld",
  ],
  ["Contenu protégé verrouillé", "Protected content locked", "Beschermde inhoud vergrendeld"],
  [
    "Code PIN pour quitter le Mode Enfants",
    "PIN to leave Kids mode",
    "Pincode om de Kindermodus te verlaten",
  ],
  ["Mode Enfants désactivé", "Kids mode off", "Kindermodus uit"],

  ["En cours : {1}", "On now: {1}", "Nu bezig: {1}"],
  [
    "Pas de programme pour l'instant",
    "No programme information at the moment",
    "Op dit moment geen programma-informatie",
  ],

  // Other windows, players and devices
  ["Disponible dans l'application Windows", "Available in the Windows app", "Beschikbaar in de Windows-app"],
  ["Capture impossible", "Screenshot failed", "Schermafbeelding mislukt"],
  ["Capture enregistrée dans {1}", "Screenshot saved in {=1}", "Schermafbeelding opgeslagen in {=1}"],
  [
    "Mini-lecteur indisponible pour l'instant",
    "The mini player isn't available right now",
    "De minispeler is nu niet beschikbaar",
  ],
  [
    "Mini-lecteur : double-clic sur l'image pour revenir",
    "Mini player: double-click the picture to go back",
    "Minispeler: dubbelklik op het beeld om terug te gaan",
  ],
  [
    "Indisponible sur un profil enfant",
    "Not available on a kids profile",
    "Niet beschikbaar op een kinderprofiel",
  ],
  [
    "Cette adresse ne s'ouvre pas dans un autre lecteur",
    "This address won't open in another player",
    "Dit adres opent niet in een andere speler",
  ],
  ["Ouverture dans le lecteur externe…", "Opening in the external player…", "Openen in de externe speler…"],
  [
    "VLC est introuvable : installez-le gratuitement depuis videolan.org",
    "VLC wasn't found: install it for free from videolan.org",
    "VLC niet gevonden: installeer het gratis via videolan.org",
  ],
  ["Lancez d'abord une chaîne ou un film", "Play a channel or film first", "Start eerst een zender of film"],
  ["Recherche des appareils Chromecast…", "Looking for Chromecast devices…", "Chromecast-toestellen zoeken…"],
  ["Recherche impossible", "Search failed", "Zoeken mislukt"],
  [
    "Aucun appareil Chromecast trouvé sur le réseau",
    "No Chromecast device found on the network",
    "Geen Chromecast-toestel gevonden op het netwerk",
  ],
  ["Lecture lancée sur {1}", "Playing on {1}", "Speelt nu op {1}"],
  ["Envoyer vers", "Cast to", "Casten naar"],
  ["Arrêter la diffusion", "Stop casting", "Stoppen met casten"],

  // Playing
  [
    "Données mobiles : version Full HD pour économiser votre forfait",
    "Mobile data: Full HD version to save your allowance",
    "Mobiele data: Full HD-versie om uw databundel te sparen",
  ],
  [
    "Données mobiles : version HD pour économiser votre forfait",
    "Mobile data: HD version to save your allowance",
    "Mobiele data: HD-versie om uw databundel te sparen",
  ],
  ["Chaîne en direct", "Live channel", "Live zender"],
  ["Reprendre le film", "Resume the film", "Film verderkijken"],
  ["Épisode suivant : {1}", "Next episode: {1}", "Volgende aflevering: {1}"],

  // Refreshing the sources
  ["« {1} » indisponible : {2}", "“{1}” isn't available: {=2}", "„{1}” is niet beschikbaar: {=2}"],
  [
    "Aucune source à actualiser. Ajoutez-en une.",
    "No source to refresh. Add one.",
    "Geen bron om te vernieuwen. Voeg er een toe.",
  ],
  ["Actualisation…", "Refreshing…", "Vernieuwen…"],
  ["{#1} élément chargé", "{1} item loaded", "{1} item geladen"],
  ["{#1} éléments chargés", "{1} items loaded", "{1} items geladen"],
  [
    "{1} désactivée : ses chaînes, films et séries sont masqués",
    "{1} is off: its channels, films and series are hidden",
    "{1} staat uit: de zenders, films en series zijn verborgen",
  ],
  [
    "« {1} » désactivée : ses chaînes, films et séries sont masqués",
    "“{1}” is off: its channels, films and series are hidden",
    "„{1}” staat uit: de zenders, films en series zijn verborgen",
  ],
  [
    "{1} activée : ses chaînes, films et séries sont de retour",
    "{1} is on: its channels, films and series are back",
    "{1} staat aan: de zenders, films en series zijn terug",
  ],
  [
    "« {1} » activée : ses chaînes, films et séries sont de retour",
    "“{1}” is on: its channels, films and series are back",
    "„{1}” staat aan: de zenders, films en series zijn terug",
  ],
  ["« {1} » ne répond pas.", "“{1}” isn't answering.", "„{1}” antwoordt niet."],
  [
    "Vos listes précédentes sont gardées.",
    "Your previous lists are kept.",
    "Uw vorige lijsten blijven behouden.",
  ],
  [
    "Hors connexion : tout reprendra seul au retour d'Internet",
    "Offline: everything resumes by itself once the internet is back",
    "Offline: alles gaat vanzelf verder zodra er weer internet is",
  ],
  ["Connexion rétablie", "Back online", "Weer online"],
  [
    "Batterie faible : Vyn TV réduit son activité en arrière-plan",
    "Low battery: Vyn TV does less in the background",
    "Batterij bijna leeg: Vyn TV doet minder op de achtergrond",
  ],

  // What is hidden or in the bin
  ["Catégories masquées", "Hidden categories", "Verborgen categorieën"],
  ["Aucune", "None", "Geen"],
  ["Éléments masqués", "Hidden items", "Verborgen items"],
  ["Aucun", "None", "Geen"],
  [
    "{#1} élément masqué d'une source qui n'est plus dans l'application",
    "{1} hidden item from a source that is no longer in the app",
    "{1} verborgen item van een bron die niet meer in de app staat",
  ],
  [
    "{#1} éléments masqués d'une source qui n'est plus dans l'application",
    "{1} hidden items from a source that is no longer in the app",
    "{1} verborgen items van een bron die niet meer in de app staat",
  ],
  ["(ancien serveur)", "(old server)", "(oude server)"],
  ["Nettoyer", "Clean up", "Opruimen"],
  ["Tout réafficher", "Show all again", "Alles weer tonen"],
  ["Masqués et supprimés", "Hidden and deleted", "Verborgen en verwijderd"],
  ["Vide", "Empty", "Leeg"],
  ["{#1} élément masqué nettoyé", "{1} hidden item cleaned up", "{1} verborgen item opgeruimd"],
  ["{#1} éléments masqués nettoyés", "{1} hidden items cleaned up", "{1} verborgen items opgeruimd"],
  [
    "Ce qui a été supprimé définitivement revient à la prochaine actualisation",
    "What was deleted for good comes back with the next refresh",
    "Wat definitief verwijderd is, komt terug bij de volgende vernieuwing",
  ],
  [
    "Supprimer définitivement {#1} élément ?",
    "Delete {1} item for good?",
    "{1} item definitief verwijderen?",
  ],
  [
    "Supprimer définitivement {#1} éléments ?",
    "Delete {1} items for good?",
    "{1} items definitief verwijderen?",
  ],
  ["Vider la corbeille", "Empty the bin", "Prullenbak leegmaken"],
  ["Vider", "Empty", "Leegmaken"],
  ["Tout restaurer", "Restore all", "Alles herstellen"],

  ["Cet écran n'a pas pu s'ouvrir.", "This screen couldn't open.", "Dit scherm kon niet openen."],
  ["Réessayer", "Try again", "Opnieuw proberen"],
  ["Au programme", "In the guide", "In de gids"],
  ["En ce moment", "On now", "Nu op tv"],
  ["Me rappeler", "Remind me", "Herinner mij"],
  [
    "ajoutée depuis votre compte, mais indisponible : {1}",
    "added from your account, but not available: {=1}",
    "toegevoegd vanuit uw account, maar niet beschikbaar: {=1}",
  ],
  [
    "« {1} » ajoutée depuis votre compte, mais indisponible : {2}",
    "“{1}” was added from your account, but isn't available: {=2}",
    "„{1}” is toegevoegd vanuit uw account, maar is niet beschikbaar: {=2}",
  ],

  // Sleep timer
  ["Arrêt dans {#1} min", "Stops in {1} min", "Stopt over {1} min"],
  ["Minuteur annulé", "Timer cancelled", "Timer geannuleerd"],
  ["Minuteur de veille : lecture arrêtée", "Sleep timer: playback stopped", "Slaaptimer: afspelen gestopt"],
  [
    "Lecture arrêtée. Vyn TV reste ouvert : un enregistrement est programmé.",
    "Playback stopped. Vyn TV stays open: a recording is planned.",
    "Afspelen gestopt. Vyn TV blijft open: er is een opname gepland.",
  ],
  [
    "À la fin du film / de l'épisode",
    "At the end of the film / episode",
    "Aan het einde van de film / aflevering",
  ],
  ["Arrêt à la fin de la lecture", "Stops when this ends", "Stopt als dit afgelopen is"],
  ["Annuler le minuteur", "Cancel the timer", "Timer annuleren"],

  // The same subscription twice
  ["Abonnement ajouté deux fois", "Subscription added twice", "Abonnement twee keer toegevoegd"],
  [
    "Le même abonnement est présent {#1} fois : {2}.",
    "The same subscription is here {1} times: {2}.",
    "Hetzelfde abonnement staat er {1} keer in: {2}.",
  ],
  [
    "Cela double les téléchargements et peut occuper la connexion de l'abonnement.",
    "This doubles the downloads and may take up the subscription's connection.",
    "Dat verdubbelt de downloads en kan de verbinding van het abonnement bezet houden.",
  ],
  [
    "Garder seulement {1} (vos favoris sont conservés) ? Les autres sont désactivées, pas supprimées.",
    "Keep only {1} (your favourites stay)? The others are turned off, not deleted.",
    "Alleen {1} behouden (uw favorieten blijven)? De andere worden uitgeschakeld, niet verwijderd.",
  ],
  [
    "Garder seulement {1} ? Les autres sont désactivées, pas supprimées.",
    "Keep only {1}? The others are turned off, not deleted.",
    "Alleen {1} behouden? De andere worden uitgeschakeld, niet verwijderd.",
  ],
  [
    "Favoris qui ne s'y trouvent pas, et ne seront plus affichés : {#1}.",
    "Favourites that aren't there, and will no longer be shown: {1}.",
    "Favorieten die daar niet staan, en niet meer worden getoond: {1}.",
  ],
  ["Garder {1}", "Keep {1}", "{1} behouden"],
  ["Garder les deux", "Keep both", "Beide behouden"],
  ["Doublon désactivé (Sources)", "Duplicate turned off (Sources)", "Dubbele bron uitgeschakeld (Bronnen)"],
  [
    "Le serveur bloque peut-être l'application : téléchargez le fichier et importez-le.",
    "The server may be blocking the app: download the file and import it.",
    "Misschien blokkeert de server de app: download het bestand en importeer het.",
  ],
  [
    "Échec : {1}. Le serveur bloque peut-être l'application : téléchargez le fichier et importez-le.",
    "Failed: {=1}. The server may be blocking the app: download the file and import it.",
    "Mislukt: {=1}. Misschien blokkeert de server de app: download het bestand en importeer het.",
  ],
  ["Échec : {1}.", "Failed: {=1}.", "Mislukt: {=1}."],

  // While nothing plays
  ["Que regarde-t-on ?", "What shall we watch?", "Waar kijken we naar?"],
  ["Bienvenue", "Welcome", "Welkom"],
  ["Choisissez une chaîne dans la liste.", "Choose a channel from the list.", "Kies een zender in de lijst."],
  ["Vos chaînes s'ouvriront ici.", "Your channels will open here.", "Uw zenders openen hier."],
  ["Lecture impossible", "Can't play this", "Afspelen lukt niet"],

  // Start-up
  ["Nouveautés de la version {1}", "What's new in version {1}", "Wat is er nieuw in versie {1}"],
  ["Compris", "Got it", "Begrepen"],
  ["Nouveautés", "What's new", "Wat is er nieuw"],
  ["Vyn TV {1} installée", "Vyn TV {1} installed", "Vyn TV {1} geïnstalleerd"],
  [
    "Vyn TV s'est arrêtée plusieurs fois juste après le démarrage.",
    "Vyn TV closed several times just after starting.",
    "Vyn TV is een paar keer gestopt vlak na het opstarten.",
  ],
  [
    "Pour ce lancement : animations, bandes-annonces de fond et préchargements sont coupés.",
    "This time, animations, background trailers and preloading are off.",
    "Deze keer staan animaties, trailers op de achtergrond en vooraf laden uit.",
  ],
  ["Mode sans échec", "Safe mode", "Veilige modus"],
  [
    "Envoyer un rapport pour corriger le problème ?",
    "Send a report to get this fixed?",
    "Een rapport sturen om het probleem op te lossen?",
  ],
  ["Envoyer un rapport", "Send a report", "Een rapport sturen"],
  ["Plus tard", "Later", "Later"],

  // Tips
  ["Rechercher partout", "Search everywhere", "Overal zoeken"],
  [
    "Ctrl + K (ou la loupe) : chaînes, films, séries et émissions du guide, au même endroit.",
    "Ctrl + K (or the magnifier): channels, films, series and guide programmes, all in one place.",
    "Ctrl + K (of het vergrootglas): zenders, films, series en programma's uit de gids, allemaal op één plek.",
  ],
  ["Vos chaînes", "Your channels", "Uw zenders"],
  [
    "L'étoile d'une chaîne la met dans « Vos chaînes ». Clic droit sur n'importe quoi : toutes les actions possibles.",
    "A channel's star puts it in “Your channels”. Right-click anything to see all you can do with it.",
    "Met de ster zet u een zender in „Uw zenders”. Klik ergens met de rechtermuisknop voor alle mogelijke acties.",
  ],
  ["Chaîne précédente", "Previous channel", "Vorige zender"],
  [
    "Pendant le direct, la touche Retour arrière (ou L) revient à la chaîne d'avant ; son nom s'affiche aussi sous la vidéo.",
    "During live TV, Backspace (or L) takes you to the previous channel; its name is also shown below the video.",
    "Tijdens live tv gaat u met Backspace (of L) terug naar de vorige zender; de naam staat ook onder de video.",
  ],
  ["Besoin d'aide ?", "Need help?", "Hulp nodig?"],
  [
    "Réglages › Aide répond aux questions courantes. « Réglages recommandés » remet les bons réglages en un clic.",
    "Settings › Help answers common questions. “Recommended settings” puts things right in one click.",
    "Instellingen › Help beantwoordt veelgestelde vragen. „Aanbevolen instellingen” zet alles in één klik weer goed.",
  ],
  ["Astuces", "Tips", "Tips"],
  ["Passer", "Skip", "Overslaan"],

  [
    "« {1} » ajouté à « À voir plus tard »",
    "“{1}” added to “Watch later”",
    "„{1}” toegevoegd aan „Later kijken”",
  ],
  ["Retiré de « À voir plus tard »", "Removed from “Watch later”", "Uit „Later kijken” verwijderd"],
  ["Confirmation", "Please confirm", "Bevestigen"],

  // The picture
  [
    "Image dans l'image indisponible",
    "Picture in picture isn't available",
    "Beeld-in-beeld is niet beschikbaar",
  ],
  ["Reconnexion du flux…", "Reconnecting…", "Opnieuw verbinden…"],
  ["Resynchronisation…", "Resyncing…", "Opnieuw synchroniseren…"],
  ["ajusté", "fit", "passend"],
  ["rempli", "filled", "gevuld"],
  ["étiré", "stretched", "uitgerekt"],
  ["Format : {1}", "Picture: {=1}", "Beeld: {=1}"],
  ["Recherche vocale : {1}", "Voice search: {=1}", "Spraakzoeken: {=1}"],
  ["Recherche vocale", "Voice search", "Spraakzoeken"],

  // What the application notices by itself
  ["› catégorie", "› category", "› categorie"],
  ["(Réglages › Apparence)", "(Settings › Appearance)", "(Instellingen › Weergave)"],
  [
    "Effets allégés automatiquement pour plus de fluidité",
    "Effects reduced automatically to keep things smooth",
    "Effecten automatisch verminderd zodat alles vlot blijft",
  ],
  [
    "Effets allégés automatiquement pour plus de fluidité (Réglages › Apparence)",
    "Effects reduced automatically to keep things smooth (Settings › Appearance)",
    "Effecten automatisch verminderd zodat alles vlot blijft (Instellingen › Weergave)",
  ],
  [
    "Stockage plein : le guide ou des listes n'ont pas pu être enregistrés. Libérez de la place sur cet appareil, ou videz le guide : il revient de lui-même.",
    "Storage full: the guide or some lists couldn't be saved. Free up space on this device, or empty the guide: it comes back by itself.",
    "Opslag vol: de gids of sommige lijsten konden niet worden bewaard. Maak ruimte vrij op dit toestel, of maak de gids leeg: die komt vanzelf terug.",
  ],
  [
    "Stockage plein : vos changements ne peuvent plus être enregistrés. Libérez de la place sur cet appareil, ou videz le guide : il revient de lui-même.",
    "Storage full: your changes can no longer be saved. Free up space on this device, or empty the guide: it comes back by itself.",
    "Opslag vol: uw wijzigingen kunnen niet meer worden opgeslagen. Maak ruimte vrij op dit toestel, of maak de gids leeg: die komt vanzelf terug.",
  ],
  [
    "Vos changements ne peuvent plus être enregistrés. Redémarrez l'application.",
    "Your changes can no longer be saved. Restart the application.",
    "Uw wijzigingen kunnen niet meer worden opgeslagen. Start de app opnieuw.",
  ],
  ["Aucune chaîne n° {#1}", "No channel number {1}", "Geen zender met nummer {1}"],

  // The lock, bedtime and screen time
  ["Code PIN", "PIN", "Pincode"],
  ["Vyn TV est verrouillé", "Vyn TV is locked", "Vyn TV is vergrendeld"],
  [
    "Entrez votre code PIN pour continuer.",
    "Enter your PIN to continue.",
    "Voer uw pincode in om verder te gaan.",
  ],
  ["Déverrouiller", "Unlock", "Ontgrendelen"],
  ["C'est l'heure de dormir", "It's bedtime", "Het is bedtijd"],
  [
    "La télévision est en pause jusqu'à {1}.",
    "The TV is taking a break until {1}.",
    "De tv neemt pauze tot {1}.",
  ],
  [
    "Un adulte peut continuer (code PIN)",
    "An adult can continue (PIN)",
    "Een volwassene kan verder (pincode)",
  ],
  ["C'est fini pour aujourd'hui", "That's all for today", "Genoeg voor vandaag"],
  [
    "Le temps de télévision de « {1} » est écoulé. À demain !",
    "Today's TV time for “{1}” is up. See you tomorrow!",
    "De tv-tijd van „{1}” is op. Tot morgen!",
  ],
  [
    "Un adulte accorde 30 minutes (code PIN)",
    "An adult gives 30 more minutes (PIN)",
    "Een volwassene geeft 30 minuten extra (pincode)",
  ],
  [
    "Plus que 5 minutes de télévision aujourd'hui",
    "Only 5 minutes of TV left today",
    "Nog maar 5 minuten tv vandaag",
  ],
  [
    "« {1} » est déconseillé aux moins de {2} ans. Code PIN pour le regarder :",
    "“{1}” isn't recommended for under-{2}s. PIN to watch it:",
    "„{1}” is niet geschikt onder {2} jaar. Pincode om te kijken:",
  ],

  // The phone as a remote
  ["Scannez avec votre téléphone", "Scan with your phone", "Scan met uw telefoon"],
  ["Même réseau Wi-Fi que ce PC", "Same Wi-Fi network as this PC", "Zelfde wifinetwerk als deze pc"],
  [
    "Activez la télécommande ci-dessus, puis revenez ici pour obtenir le QR code.",
    "Turn on the remote above, then come back here for the QR code.",
    "Zet hierboven de afstandsbediening aan en kom dan hier terug voor de QR-code.",
  ],

  // Testing and loading a source
  ["répond en {#1} ms", "answers in {1} ms", "antwoordt in {1} ms"],
  ["liste importée d'un fichier", "list imported from a file", "lijst uit een bestand geïmporteerd"],
  ["identifiants refusés", "login details refused", "inloggegevens geweigerd"],
  ["ne répond pas (20 s)", "no answer (20 s)", "antwoordt niet (20 s)"],
  ["chaînes du portail", "the portal's channels", "zenders van het portaal"],
  ["disponible dans l'application", "available in the app", "beschikbaar in de app"],

  // Adding a source
  ["Modifier « {1} »", "Edit “{1}”", "„{1}” bewerken"],
  [
    "Renseignez l'adresse du serveur (ex. http://exemple.com:8080) et l'identifiant.",
    "Enter the server address (e.g. http://example.com:8080) and the username.",
    "Vul het serveradres (bv. http://voorbeeld.com:8080) en de gebruikersnaam in.",
  ],
  ["http://exemple.com:8080", "http://example.com:8080", "http://voorbeeld.com:8080"],
  ["http://exemple.com:8080/c/", "http://example.com:8080/c/", "http://voorbeeld.com:8080/c/"],
  ["Renseignez le mot de passe.", "Enter the password.", "Vul het wachtwoord in."],
  [
    "Collez un lien commençant par http:// ou https://",
    "Paste a link that starts with http:// or https://",
    "Plak een link die begint met http:// of https://",
  ],
  [
    "Collez l'adresse du portail (avec http://).",
    "Paste the portal address (with http://).",
    "Plak het adres van het portaal (met http://).",
  ],
  [
    "Adresse MAC invalide : format 00:1A:79:XX:XX:XX",
    "Invalid MAC address: use 00:1A:79:XX:XX:XX",
    "Ongeldig MAC-adres: gebruik 00:1A:79:XX:XX:XX",
  ],
  [
    "Les portails MAG fonctionnent dans l'application (Windows, téléphone, TV).",
    "MAG portals work in the app (Windows, phone, TV).",
    "MAG-portalen werken in de app (Windows, telefoon, tv).",
  ],
  ["Connexion…", "Connecting…", "Verbinden…"],
  ["Source chargée : {#1} élément.", "Source loaded: {1} item.", "Bron geladen: {1} item."],
  ["Source chargée : {#1} éléments.", "Source loaded: {1} items.", "Bron geladen: {1} items."],
  ["Ce fichier n'est pas une liste M3U", "This file isn't an M3U list", "Dit bestand is geen M3U-lijst"],
  ["Chargement", "Loading", "Laden"],
  ["C'est parti", "Let's go", "Aan de slag"],
  [
    "Entrez ci-dessous les informations reçues de votre fournisseur (compte Xtream, lien M3U ou portail MAG). Vyn TV ne fournit aucune chaîne : il lit votre abonnement.",
    "Enter the details from your provider below (Xtream account, M3U link or MAG portal). Vyn TV doesn't supply any channels: it plays your subscription.",
    "Vul hieronder de gegevens van uw aanbieder in (Xtream-account, M3U-link of MAG-portaal). Vyn TV levert zelf geen zenders: het speelt uw abonnement af.",
  ],
  [
    "Déjà configuré sur un autre appareil ?",
    "Already set up on another device?",
    "Al ingesteld op een ander toestel?",
  ],
  ["Tout récupérer avec Google", "Get it all with Google", "Alles ophalen met Google"],
  [
    "Google Drive ne répond pas : vérifiez la connexion à Internet, puis réessayez.",
    "Google Drive doesn't answer: check the internet connection, then try again.",
    "Google Drive antwoordt niet: controleer de internetverbinding en probeer opnieuw.",
  ],
  [
    "Google Drive est momentanément indisponible : nouvel essai automatique dans quelques minutes.",
    "Google Drive is unavailable for the moment: it will be tried again in a few minutes.",
    "Google Drive is even niet beschikbaar: over enkele minuten volgt een nieuwe poging.",
  ],

  // The list of sources
  ["expire dans 1 j ({1})", "expires in 1 day ({1})", "verloopt over 1 dag ({1})"],
  ["expire dans {1} j ({2})", "expires in {1} days ({2})", "verloopt over {1} dagen ({2})"],
  ["expiré", "expired", "verlopen"],
  ["essai", "trial", "proefperiode"],
  ["Actualisé {1}", "Refreshed {1}", "Vernieuwd {1}"],
  ["serveur lent ({#1} s)", "slow server ({1} s)", "trage server ({1} s)"],
  ["⚠ Refusée depuis {1} : {2}", "⚠ Refused since {1}: {=2}", "⚠ Geweigerd sinds {1}: {=2}"],
  ["⚠ Injoignable depuis {1} : {2}", "⚠ Can't be reached since {1}: {=2}", "⚠ Onbereikbaar sinds {1}: {=2}"],
  ["⚠ {1} le {2}", "⚠ {=1}, {2}", "⚠ {=1}, {2}"],
  [
    "⚠ {1} le {2} (liste précédente gardée)",
    "⚠ {=1}, {2} (previous list kept)",
    "⚠ {=1}, {2} (vorige lijst behouden)",
  ],
  ["Activer / désactiver", "Turn on / off", "Aan- / uitzetten"],
  ["Activer {1}", "Turn on {1}", "{1} aanzetten"],
  ["Supprimer la source", "Delete the source", "Bron verwijderen"],
  [
    "Retirer « {1} » et toutes ses chaînes, films et séries de l'application ?",
    "Remove “{1}” and all its channels, films and series from the app?",
    "„{1}” met alle zenders, films en series uit de app verwijderen?",
  ],
  [
    "Retirer « {1} » et toutes ses chaînes, films et séries de tous vos appareils ?",
    "Remove “{1}” and all its channels, films and series from all your devices?",
    "„{1}” met alle zenders, films en series van al uw toestellen verwijderen?",
  ],
  [
    "« Désactiver » ne vaut que pour celui-ci.",
    "“Turn off” is for this one only.",
    "„Uitschakelen” geldt alleen voor dit toestel.",
  ],

  // Typing a source on the phone
  [
    "Impossible de préparer la page : {1}",
    "Couldn't prepare the page: {=1}",
    "De pagina kon niet worden klaargezet: {=1}",
  ],
  [
    "Impossible de préparer la page : aucun réseau local",
    "Couldn't prepare the page: no local network",
    "De pagina kon niet worden klaargezet: geen lokaal netwerk",
  ],
  ["Même Wi-Fi que ce PC", "Same Wi-Fi as this PC", "Zelfde wifi als deze pc"],
  [
    "saisissez l'abonnement sur le téléphone, il arrive ici",
    "enter the subscription on your phone, and it appears here",
    "vul het abonnement in op uw telefoon, dan komt het hier aan",
  ],
  [
    "Identifiant Google reçu du téléphone",
    "Google client ID received from the phone",
    "Google-client-ID ontvangen van de telefoon",
  ],
  [
    "Source reçue du téléphone : connexion…",
    "Source received from the phone: connecting…",
    "Bron ontvangen van de telefoon: verbinden…",
  ],

  // The fields of a source
  ["Type de source", "Kind of source", "Soort bron"],
  ["Téléphone", "Phone", "Telefoon"],
  ["Mot de passe", "Password", "Wachtwoord"],
  ["Afficher le mot de passe", "Show the password", "Wachtwoord tonen"],
  ["Se connecter", "Sign in", "Aanmelden"],
  ["Lien de la liste", "List link", "Link van de lijst"],
  ["http://…", "http://…", "http://…"],
  ["Choisir un fichier", "Choose a file", "Een bestand kiezen"],
  [
    "ou déposez-le ici, ou collez son contenu",
    "or drop it here, or paste its contents",
    "of sleep het hierheen, of plak de inhoud",
  ],
  ["ou collez son contenu", "or paste what it contains", "of plak de inhoud"],
  ["Charger la liste", "Load the list", "Lijst laden"],
  ["Adresse du serveur", "Server address", "Serveradres"],
  ["Identifiant", "Username", "Gebruikersnaam"],
  ["Adresse du portail", "Portal address", "Adres van het portaal"],
  ["Adresse MAC", "MAC address", "MAC-adres"],
  ["Nom (facultatif)", "Name (optional)", "Naam (optioneel)"],
  ["Chargement : {1}", "Loading: {=1}", "Laden: {=1}"],
  ["{1} …", "{=1} …", "{=1} …"],
  ["{1} ✓", "{=1} ✓", "{=1} ✓"],
  ["{1} ✓ {#2}", "{=1} ✓ {2}", "{=1} ✓ {2}"],
  ["{1} ✗", "{=1} ✗", "{=1} ✗"],
  ["{1} nouvel essai…", "{=1} trying again…", "{=1} nieuwe poging…"],
  ["{1} ({#2} s)", "{=1} ({2} s)", "{=1} ({2} s)"],
] satisfies readonly Entry[];
