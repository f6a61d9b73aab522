/**
 * Remembers the latest result for each first argument. Called again with the same two objects it returns the same
 * result, so that rows made from two events keep their identity.
 */
export function lastPairMemo<First extends object, Second extends object, Result>(
  make: (first: First, second: Second) => Result,
): (first: First, second: Second) => Result {
  const made = new WeakMap<First, { readonly second: Second; readonly result: Result }>();
  return (first, second) => {
    const known = made.get(first);
    if (known?.second === second) return known.result;
    const result = make(first, second);
    made.set(first, { second, result });
    return result;
  };
}
