// The allowed contents of a reaction (NIP-25): an emoji, "+" or "-", or the shortcode of a custom emoji between colons
// (NIP-30).
/** "+" and empty reactions count as thumbs up, "-" as thumbs down, so that they share a pill with that emoji. */
export function normalizeReactionContent(content: string): string {
  if (content === '' || content === '+') return '👍';
  return content === '-' ? '👎' : content;
}

/** Reactions that are counted. Some of them are rendered as a question mark: see `isAcceptableReaction`. */
export const isValidReactionContent = (content: string): boolean =>
  /^:[A-Za-z0-9_~+-]{0,48}:$/.test(content) || (/^\S{0,12}$/u.test(content) && !content.includes('://'));

export const isShortcode = (content: string): boolean =>
  content.length > 2 && content.startsWith(':') && content.endsWith(':');

export const reactionEmojiTags = (content: string, imageUrl?: string): string[][] =>
  imageUrl && isShortcode(content) ? [['emoji', content.slice(1, -1), imageUrl]] : [];
