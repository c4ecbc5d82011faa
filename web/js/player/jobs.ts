/**
 * What runs beside something with a life, by name: each job can be stopped, starting one again replaces the last,
 * and `stop()` without a name ends them all.
 */
export class Jobs<Name extends string> {
  private readonly timers = new Map<Name, ReturnType<typeof setTimeout>>();

  after(ms: number, name: Name, job: () => void): void {
    this.stop(name);
    const timer = setTimeout(() => {
      this.timers.delete(name);
      job();
    }, ms);
    this.timers.set(name, timer);
  }

  every(ms: number, name: Name, job: () => void): void {
    this.stop(name);
    this.timers.set(name, setInterval(job, ms));
  }

  has(name: Name): boolean {
    return this.timers.has(name);
  }

  stop(...names: Name[]): void {
    for (const name of names.length ? names : this.timers.keys()) {
      clearTimeout(this.timers.get(name));
      this.timers.delete(name);
    }
  }
}
