/** The processor time that `f` takes, in ms. Unlike the clock's, it hardly grows when others keep the machine busy. */
export function cost(f: () => unknown): number {
  const before = process.cpuUsage();
  f();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
