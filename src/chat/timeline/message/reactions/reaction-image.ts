import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';

/** The picture on a pill, and whom it is from. */
export interface ReactionImage {
  readonly url: string | undefined;
  readonly source: string | undefined;
}

/** Nobody sees a picture of someone whose media is held back. `isHeld` is missing where none is. */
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
