import { useEffect, useState } from 'react';

/** A state that ends by itself, such as that something has just been copied. Setting it again gives it its full time. */
export function useBriefly<Value>(ms: number): readonly [Value | undefined, (value: Value) => void] {
  const [state, setState] = useState<{ readonly value: Value }>();
  useEffect(() => {
    if (!state) return undefined;
    const timer = setTimeout(setState, ms, undefined);
    return () => clearTimeout(timer);
  }, [ms, state]);
  return [state?.value, (value) => setState({ value })];
}
