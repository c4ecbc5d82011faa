/** Host names whose requests go elsewhere: each with the address that stands in for it. */
export type Places = Readonly<Record<string, string>>;

/** The address, or the same one at what stands in for its host. */
export const reroute = (url: string, places?: Places): string =>
  url.replace(/^https?:\/\/([^/?#]+)/i, (own, host: string) => {
    const name = host.toLowerCase();
    return (places && Object.hasOwn(places, name) && places[name]) || own;
  });
