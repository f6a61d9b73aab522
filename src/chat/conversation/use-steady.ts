import { useLayoutEffect, useRef, useState } from 'react';

/**
 * The same function from one draw to the next, which does what the latest one does. Whoever holds it, such as every row of
 * a list, need not draw again because the caller has made a new one. A missing function stays missing.
 */
export function useSteady<Args extends readonly unknown[], Result>(
  act: (...args: Args) => Result,
): (...args: Args) => Result;
export function useSteady<Args extends readonly unknown[], Result>(
  act: ((...args: Args) => Result) | undefined,
): ((...args: Args) => Result) | undefined;
export function useSteady<Args extends readonly unknown[], Result>(
  act: ((...args: Args) => Result) | undefined,
): ((...args: Args) => Result) | undefined {
  const latest = useRef(act);
  useLayoutEffect(() => {
    if (act) latest.current = act;
  });
  const [steady] = useState(
    () =>
      (...args: Args) =>
        latest.current!(...args),
  );
  return act && steady;
}
