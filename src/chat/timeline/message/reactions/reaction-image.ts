import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';

/** The image on a pill, and the person it comes from. */
export interface ReactionImage {
  readonly url: string | undefined;
  readonly source: string | undefined;
}

/** Skips images of people whose media is held back. `isHeld` is undefined if nobody's is. */
export function reactionImageOf(
  { url, urls, pubkeys }: ReactionTally,
  isHeld: ((pubkey: string, url: string) => boolean) | undefined,
): ReactionImage {
  if (!isHeld) return { url, source: pubkeys[0] };
  const index = pubkeys.findIndex((pubkey, at) => {
    const own = urls ? urls[at] : url;
    return own !== undefined && !isHeld(pubkey, own);
  });
  return { url: index < 0 ? undefined : urls ? urls[index] : url, source: pubkeys[index] };
}
