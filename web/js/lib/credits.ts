/** The closing titles are this long, in seconds. */
const CREDITS = 20;
/** What is shorter has none. */
const SHORT = 300;

/** With `left` seconds of a title to come, its credits run: time to say what follows. */
export const inCredits = (left: number, length: number): boolean => length > SHORT && left <= CREDITS;
