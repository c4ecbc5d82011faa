/* The television's Google account, and what its owner finds under "Compte". */
export { type Act, accountDo, accountItems } from "./account/entries";
export { accountStart, googleSignIn, invite, pickProfile, signOut } from "./account/join";
export { accountRows } from "./account/rows";
export { signedIn } from "./sync";
