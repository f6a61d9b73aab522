/** Remembers what costly pure functions have answered, at most `limit` answers; the oldest goes first. */
export function boundedMemo<Answer>(limit: number) {
  const answers = new Map<string, Answer>();
  return {
    recall(key: string, compute: () => Answer): Answer {
      const known = answers.get(key);
      if (known !== undefined) return known;
      const answer = compute();
      const oldest = answers.size < limit ? undefined : answers.keys().next().value;
      if (oldest !== undefined) answers.delete(oldest);
      answers.set(key, answer);
      return answer;
    },
    clear: (): void => answers.clear(),
  };
}
