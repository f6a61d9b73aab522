// What relays find too large. Most say so without naming it, each in its own words.
const SIZE_REFUSAL = /too (?:large|big)|max(?:imum)? (?:\w+ )?size|size limit/i;

/** By relay, in characters. */
const smallestRefused = new Map<string, number>();

export const isSizeRefusal = (text: string): boolean => SIZE_REFUSAL.test(text);

export const noteSizeRefusal = (relay: string, chars: number): void =>
  void smallestRefused.set(relay, Math.min(chars, smallestRefusedBy(relay)));

/** Infinite for a relay that has taken everything. */
export const smallestRefusedBy = (relay: string): number => smallestRefused.get(relay) ?? Infinity;
