import { useEffect, useState } from 'react';

/**
 * A state that resets itself after a time, for instance to show that something was copied. Setting it again restarts
 * the time.
 */
export function useBriefly<Value>(ms: number): readonly [Value | undefined, (value: Value) => void] {
  const [state, setState] = useState<{ readonly value: Value }>();
  useEffect(() => {
    if (!state) return undefined;
    const timer = setTimeout(setState, ms, undefined);
    return () => clearTimeout(timer);
  }, [ms, state]);
  return [state?.value, (value) => setState({ value })];
}
