import { opt, S } from "../../js/store";

/** The id of the profile that watches, on either face. */
export const viewer = (): string => opt("gProf") || S.prof;

/**
 * The same for what somebody records or plans, and may undo without an adult. In the children's mode that is no longer
 * the owner of the profile.
 */
export const author = (): string => `${viewer()}${opt("kidsMode") ? "+" : ""}`;
