/** Order of names in every list: French, "2" before "10", accents and punctuation aside. It takes long to make. */
export const nameOrder = (): Intl.Collator =>
  new Intl.Collator("fr", { numeric: true, sensitivity: "base", ignorePunctuation: true });
