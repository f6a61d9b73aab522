import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { isShortcode } from '#src/chat/timeline/fold/reactions/reaction-content.ts';

const MAX_CODE_POINTS = 8;

/** Stricter than what is counted, so that nobody can write words under the messages of others. */
const isAcceptableReaction = (key: string): boolean =>
  !/\s/.test(key) && !key.includes('://') && Array.from(key).length <= MAX_CODE_POINTS;

export interface EmojiGlyphProps {
  /** An emoji, or the shortcode of a custom one between colons. */
  readonly emojiKey: string;
  readonly url?: string | undefined;
  readonly className?: string;
}

export function EmojiGlyph({ emojiKey, url, className }: EmojiGlyphProps) {
  const text = isShortcode(emojiKey) || isAcceptableReaction(emojiKey) ? emojiKey : '❓';
  if (!url) return <span className={className}>{text}</span>;
  const name = isShortcode(emojiKey) ? emojiKey.slice(1, -1) : emojiKey;
  return <CustomEmojiImage name={name} url={url} className={className} fallback={text} />;
}
