/** Line drawings by icon name, made of the names in `js/util/icons.json` when the pages are built. */
declare module "virtual:icons" {
  const drawings: Record<string, string>;
  export default drawings;
}
