/**
 * The tags of the composer that an encrypted message keeps. Its channel travels sealed, so a tag that names the group must
 * not, and quotes only count where the message answers one.
 */
export const outgoingTags = (tags: readonly string[][], isReply: boolean): string[][] =>
  tags.filter(([name]) => name !== 'h' && name !== 'e' && (isReply || name !== 'q'));
