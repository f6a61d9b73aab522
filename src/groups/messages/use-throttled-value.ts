import { useEffect, useEffectEvent, useState } from 'react';

/** Returns the newest value, but changes at most once per interval, however often the value does. */
export function useThrottledValue<Value>(value: Value, intervalMs: number): Value {
  const [taken, setTaken] = useState(value);
  const take = useEffectEvent(() => setTaken(() => value));
  const isBehind = taken !== value;
  useEffect(() => {
    if (!isBehind) return undefined;
    const timer = setTimeout(() => take(), intervalMs);
    return () => clearTimeout(timer);
  }, [isBehind, taken, intervalMs]);
  return taken;
}
