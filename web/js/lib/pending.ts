import { hold } from "./objects";

/**
 * Runs `work` once for all who ask for the same key while it runs. The last `keep` answers also serve whoever asks
 * later. A failure is shared, and then forgotten.
 */
export function together<T>(keep = 0): (key: string, work: () => Promise<T>) => Promise<T> {
  const answers = new Map<string, Promise<T>>();
  return (key, work) => {
    let answer = answers.get(key);
    if (!answer) {
      answer = work();
      hold(answers, key, answer, keep || Number.POSITIVE_INFINITY);
      const forget = () => void answers.delete(key);
      answer.then(keep ? undefined : forget, forget);
    }
    return answer;
  };
}
