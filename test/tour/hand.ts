/** Something that can be pressed where the tour is. */
export interface Choice {
  /** What it is called in the name of a way. */
  name: string;
  /** The same for all that lead to the same, such as the rows of a list. */
  key: string;
  press(): Promise<unknown>;
  /** It only shows more of the same screen. */
  looks?: true;
  /** After what it opened was left: the selection goes back to where it was. */
  undo?(): Promise<unknown>;
}

/** How somebody uses a face. */
export interface Hand {
  /** What leads to the main screens, each a part of the tour. */
  parts(): Promise<Choice[]>;
  choices(): Promise<Choice[]>;
  back(): Promise<unknown>;
}
