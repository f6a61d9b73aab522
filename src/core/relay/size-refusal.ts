// Messages that relays refused as too large. Most don't say which message they mean, and each has its own wording.
const SIZE_REFUSAL = /too (?:large|big)|max(?:imum)? (?:\w+ )?size|size limit/i;

/** By relay, the length of the smallest refused message in characters. */
const smallestRefused = new Map<string, number>();

export const isSizeRefusal = (text: string): boolean => SIZE_REFUSAL.test(text);

export const noteSizeRefusal = (relay: string, chars: number): void =>
  void smallestRefused.set(relay, Math.min(chars, smallestRefusedBy(relay)));

/** `Infinity` for a relay that hasn't refused any. */
export const smallestRefusedBy = (relay: string): number => smallestRefused.get(relay) ?? Infinity;
