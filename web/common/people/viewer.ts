import { opt, S } from "../../js/store";

/** The id of the profile that watches, on either face. */
export const viewer = (): string => opt("gProf") || S.prof;
