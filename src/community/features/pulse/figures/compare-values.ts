export interface ComparedValue {
  readonly value: number | undefined;
  /** The share of the period with known values, from 0 to 1. */
  readonly coverage: number;
}

/** `new`: the previous value was 0. */
export type PulseComparison = { readonly kind: 'percent'; readonly value: number } | { readonly kind: 'new' };

const LEAST_COVERAGE = 0.8;
const MAX_DIFFERENCE = 0.05;

/** `undefined` if too little is known, or if the known shares of the two periods differ too much. */
export function compareValues(current: ComparedValue, previous: ComparedValue): PulseComparison | undefined {
  const isFair =
    Math.min(current.coverage, previous.coverage) >= LEAST_COVERAGE &&
    Math.abs(current.coverage - previous.coverage) <= MAX_DIFFERENCE;
  if (!isFair || current.value === undefined || previous.value === undefined) return undefined;
  if (previous.value === 0) return current.value === 0 ? { kind: 'percent', value: 0 } : { kind: 'new' };
  return { kind: 'percent', value: (100 * (current.value - previous.value)) / previous.value };
}
