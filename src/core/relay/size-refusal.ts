// Messages that relays refused as too large. Most don't say which message they mean.

/** By relay, the length of the smallest refused message in characters. */
const smallestRefused = new Map<string, number>();

export const noteSizeRefusal = (relay: string, chars: number): void =>
  void smallestRefused.set(relay, Math.min(chars, smallestRefusedBy(relay)));

/** `Infinity` for a relay that hasn't refused any. */
export const smallestRefusedBy = (relay: string): number => smallestRefused.get(relay) ?? Infinity;
