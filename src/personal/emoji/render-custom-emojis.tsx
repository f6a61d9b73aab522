import type { ReactNode } from 'react';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import type { EmojiTextProps } from '#src/shell/ui/people/people-context.ts';
import { emojiTagMap, type EmojiMap } from './custom-emojis.ts';

const SHORTCODE = /:([a-zA-Z0-9_-]+):/g;

/** A text with pictures in place of the shortcodes that the map knows. */
export function renderCustomEmojis(text: string, emojis: EmojiMap, imageClass?: string): ReactNode {
  if (emojis.size === 0 || !text.includes(':')) return text;
  const pieces: ReactNode[] = [];
  let at = 0;
  for (const { 0: match, 1: name = '', index } of text.matchAll(SHORTCODE)) {
    const url = emojis.get(name);
    if (!url) continue;
    if (index > at) pieces.push(text.slice(at, index));
    pieces.push(
      <CustomEmojiImage key={`emoji-${index}`} name={name} url={url} className={imageClass} fallback={match} />,
    );
    at = index + match.length;
  }
  if (pieces.length === 0) return text;
  if (at < text.length) pieces.push(text.slice(at));
  return pieces;
}

/** For names and other short texts of people: what `EmojiTextContext` asks for. */
export const drawEmojiText = (props: EmojiTextProps): ReactNode =>
  props.text.includes(':') && props.tags.some(([name]) => name === 'emoji') ? <EmojiText {...props} /> : props.text;

function EmojiText({ pubkey, text, tags }: EmojiTextProps): ReactNode {
  const isHeld = useMediaHostHold(pubkey, undefined);
  return renderCustomEmojis(text, new Map([...emojiTagMap(tags)].filter(([, url]) => !isHeld(url))));
}
