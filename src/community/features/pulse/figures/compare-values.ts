export interface ComparedValue {
  readonly value: number | undefined;
  /** How much of its time is known, from 0 to 1. */
  readonly coverage: number;
}

/** `new`: there was nothing before. */
export type PulseComparison = { readonly kind: 'percent'; readonly value: number } | { readonly kind: 'new' };

const LEAST_COVERAGE = 0.8;
const MAX_DIFFERENCE = 0.05;

/** Nothing when too little is known, or much more of one than of the other. */
export function compareValues(current: ComparedValue, previous: ComparedValue): PulseComparison | undefined {
  const isFair =
    Math.min(current.coverage, previous.coverage) >= LEAST_COVERAGE &&
    Math.abs(current.coverage - previous.coverage) <= MAX_DIFFERENCE;
  if (!isFair || current.value === undefined || previous.value === undefined) return undefined;
  if (previous.value === 0) return current.value === 0 ? { kind: 'percent', value: 0 } : { kind: 'new' };
  return { kind: 'percent', value: (100 * (current.value - previous.value)) / previous.value };
}
