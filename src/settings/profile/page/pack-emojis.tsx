import { useState } from 'react';
import { emojiPackEmojis } from '#src/accounts/lists/emoji/emoji-pack.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { MAX_SHOWN_EMOJIS } from '#src/personal/emoji/packs/emoji-pack-card.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const SHOW_MORE = messageDescriptor({
  id: 'emojiPackCard.showMore',
  defaultMessage: 'Show {step} more ({hidden} hidden)',
});

const STEP = 200;

/** All emoji of a pack, if its card can't show all of them. */
export function PackEmojis({ event }: { readonly event: Rumor }) {
  const { formatMessage } = useAppIntl();
  const isHeld = useMediaHostHold(event.pubkey, undefined);
  const [shown, setShown] = useState(STEP);
  const emojis = emojiPackEmojis(event);
  const hidden = emojis.length - shown;
  if (emojis.length <= MAX_SHOWN_EMOJIS) return null;
  return (
    <>
      <div className="flex flex-wrap gap-2">
        {emojis
          .slice(0, shown)
          .map(
            ({ shortcode, url }, index) =>
              !isHeld(url) && (
                <CustomEmojiImage key={index} name={shortcode} url={url} className="size-7 object-contain" />
              ),
          )}
      </div>
      {hidden > 0 && (
        <Button onClick={() => setShown(shown + STEP)}>
          {formatMessage(SHOW_MORE, { step: Math.min(hidden, STEP), hidden })}
        </Button>
      )}
    </>
  );
}
