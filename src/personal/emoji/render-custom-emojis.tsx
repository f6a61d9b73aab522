import type { ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import type { EmojiTextProps } from '#src/shell/ui/people/people-context.ts';
import { emojiTagMap, type EmojiMap } from './custom-emojis.ts';

const EmojiSourceCard = lazyPart('page', async () => (await import('./source/emoji-source-card.tsx')).EmojiSourceCard);

const LABEL = messageDescriptor({ id: 'emojiSourcePopover.label', defaultMessage: '{shortcode} emoji' });

const SHORTCODE = /:([a-zA-Z0-9_-]+):/g;

/**
 * Replaces the shortcodes in `emojis` by images. If there is an author, pressing an image shows which pack it is from.
 */
export function renderCustomEmojis(text: string, emojis: EmojiMap, imageClass?: string, author?: string): ReactNode {
  if (emojis.size === 0 || !text.includes(':')) return text;
  const pieces: ReactNode[] = [];
  let at = 0;
  for (const { 0: match, 1: name = '', index } of text.matchAll(SHORTCODE)) {
    const url = emojis.get(name);
    if (!url) continue;
    if (index > at) pieces.push(text.slice(at, index));
    const key = `emoji-${index}`;
    const image = <CustomEmojiImage key={key} name={name} url={url} className={imageClass} fallback={match} />;
    pieces.push(
      author === undefined ? (
        image
      ) : (
        <PopoverButton
          key={key}
          aria-label={translate(LABEL, { shortcode: match })}
          className="inline"
          card={{
            side: 'top',
            align: 'start',
            sideOffset: 8,
            'aria-label': match,
            className: 'w-64 p-0',
            children: <EmojiSourceCard {...{ name, url, author }} />,
          }}
        >
          {image}
        </PopoverButton>
      ),
    );
    at = index + match.length;
  }
  if (pieces.length === 0) return text;
  if (at < text.length) pieces.push(text.slice(at));
  return pieces;
}

/** At most 30 emoji, with two colons each. Names appear at every message, so they must not load hundreds of images. */
const FEW_EMOJI = /^(?:[^:]*:){2,60}[^:]*$/;

/** For names and other short texts of users. Provided through `EmojiTextContext`. */
export const drawEmojiText = (props: EmojiTextProps): ReactNode =>
  FEW_EMOJI.test(props.text) && props.tags.some(([name]) => name === 'emoji') ? <EmojiText {...props} /> : props.text;

function EmojiText({ pubkey, text, tags }: EmojiTextProps): ReactNode {
  const isHeld = useMediaHostHold(pubkey, undefined);
  return renderCustomEmojis(text, new Map([...emojiTagMap(tags)].filter(([, url]) => !isHeld(url))));
}
