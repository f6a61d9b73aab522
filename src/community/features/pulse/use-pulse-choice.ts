import { useSyncExternalStore } from 'react';
import { PULSE_KEYS } from '#src/core/names/storage-keys.ts';
import { useStoredValue } from '#src/core/use-local-storage.ts';
import { PULSE_METRICS } from './figures/hour-values.ts';
import { PULSE_PERIODS } from './figures/periods.ts';

/** The figure and period in the statistics, saved for the next visit. */
export function usePulseChoice() {
  const [period, setPeriod] = useStoredChoice(PULSE_KEYS.period, PULSE_PERIODS, 'day');
  const [metric, setMetric] = useStoredChoice(PULSE_KEYS.metric, PULSE_METRICS, 'activity');
  const [compare, setCompare] = useStoredChoice(PULSE_KEYS.compare, ['on', 'off'], 'off');
  return {
    period,
    setPeriod,
    metric,
    setMetric,
    isCompared: compare === 'on',
    setCompared: (isCompared: boolean) => setCompare(isCompared ? 'on' : 'off'),
  };
}

function useStoredChoice<Value extends string>(key: string, allowed: readonly Value[], fallback: Value) {
  const stored = useStoredValue(key, fallback, {
    serialize: (value) => value,
    deserialize: (text) => allowed.find((one) => one === text) ?? fallback,
  });
  return [useSyncExternalStore(stored.subscribe, stored.read), stored.change] as const;
}
