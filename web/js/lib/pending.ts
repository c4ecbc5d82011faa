/**
 * Runs `work` once for all who ask for the same key while it runs or, with `keep`, for all who ever ask. A failure is
 * shared, and then forgotten.
 */
export function together<T>(keep = false): (key: string, work: () => Promise<T>) => Promise<T> {
  const answers = new Map<string, Promise<T>>();
  return (key, work) => {
    let answer = answers.get(key);
    if (!answer) {
      answer = work();
      answers.set(key, answer);
      const forget = () => void answers.delete(key);
      answer.then(keep ? undefined : forget, forget);
    }
    return answer;
  };
}
