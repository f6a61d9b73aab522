/**
 * Filters the composer's tags for an encrypted message. "h" tags would reveal the channel outside the encryption, and
 * quotes only count in replies.
 */
export const outgoingTags = (tags: readonly string[][], isReply: boolean): string[][] =>
  tags.filter(([name]) => name !== 'h' && name !== 'e' && (isReply || name !== 'q'));
