'use no memo';

import { visibleName } from '#src/core/profiles/visible-name.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { isShortcode } from '#src/chat/timeline/fold/reactions/reaction-content.ts';

const MAX_CODE_POINTS = 8;

/** Stricter than the check for counting, so that nobody can write text under other people's messages. */
const isAcceptableReaction = (key: string): boolean =>
  !/\s/.test(key) && !key.includes('://') && Array.from(key).length <= MAX_CODE_POINTS && visibleName(key) !== '';

export interface EmojiGlyphProps {
  /** An emoji, or the shortcode of a custom one between colons. */
  readonly emojiKey: string;
  readonly url?: string | undefined;
  readonly className?: string;
}

export function EmojiGlyph({ emojiKey, url, className }: EmojiGlyphProps) {
  const isName = isShortcode(emojiKey);
  const text = isName || isAcceptableReaction(emojiKey) ? emojiKey : '❓';
  // Some text fonts have monochrome emoji of their own.
  if (!url) return <span className={cn(!isName && '[font-variant-emoji:emoji]', className)}>{text}</span>;
  const name = isName ? emojiKey.slice(1, -1) : emojiKey;
  return <CustomEmojiImage name={name} url={url} className={className} fallback={text} />;
}
