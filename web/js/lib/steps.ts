/** Does at once what would stop by itself now and then. */
export function finish<T>(task: Generator<void, T>): T {
  for (;;) {
    const step = task.next();
    if (step.done) return step.value;
  }
}
