import { useContext, useEffect, useEffectEvent, useRef, type MouseEvent } from 'react';
import { policyMediaUrl } from '#src/core/media/media-policy.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { countReactionUse, getFrequentReactions } from '../../reactions/frequent-reactions.ts';
import type { CustomEmoji } from '../custom-emojis.ts';
import { buildCustomCategories, shortcodeFromPickerId } from './custom-categories.ts';
import { showEmojiWidget, type PickedEmoji } from './emoji-widget.ts';
import { unopenedPicture } from './unopened-pictures.ts';

export type EmojiSelection =
  | { readonly type: 'native'; readonly emoji: string }
  | { readonly type: 'custom'; readonly shortcode: string; readonly url: string };

export interface EmojiPickerProps {
  readonly onSelect: (selection: EmojiSelection) => void;
  /** Missing where none can be used. */
  readonly customEmojis?: readonly CustomEmoji[];
  /** What is picked comes first next time. */
  readonly countUsage?: boolean;
}

const NO_EMOJIS: readonly CustomEmoji[] = [];
const PACKS = messageDescriptor({ id: 'settingsPage.emojis.title', defaultMessage: 'Emoji packs' });

/** Any emoji there is. Load it when it is first shown: it brings all their names along. */
export function EmojiPicker({ onSelect, customEmojis, countUsage = true }: EmojiPickerProps) {
  const custom = customEmojis ?? NO_EMOJIS;
  const box = useRef<HTMLDivElement>(null);
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const isTouch = useIsCoarsePointer();
  const { proxy } = useMediaPolicy();

  const pick = useEffectEvent(({ id, native }: PickedEmoji) => {
    const shortcode = shortcodeFromPickerId(id);
    const url = custom.find((emoji) => emoji.shortcode === shortcode)?.url;
    if (shortcode !== undefined && url) {
      if (countUsage) countReactionUse(pubkey, `:${shortcode}:`, url, shortcode);
      onSelect({ type: 'custom', shortcode, url });
    } else if (native) {
      if (countUsage) countReactionUse(pubkey, native, undefined, id);
      onSelect({ type: 'native', emoji: native });
    }
  });
  useEffect(() => {
    const container = box.current;
    if (!container) return undefined;
    // The widget comes later, and then this place may have another.
    const place = container.appendChild(document.createElement('div'));
    place.className = 'size-full';
    void showEmojiWidget(place, {
      categories: buildCustomCategories(custom, (url) => {
        const src = policyMediaUrl(url, { proxy });
        return src && unopenedPicture(src);
      }),
      frequent: getFrequentReactions(pubkey),
      focusSearch: !isTouch,
      onPick: (emoji) => pick(emoji),
    });
    return () => place.remove();
  }, [custom, proxy, pubkey, isTouch]);

  return (
    <div
      className="flex h-[min(360px,max(55dvh,10rem))] max-h-full w-full flex-col"
      // What lies around scrolls or closes by the same movements.
      onWheel={(event) => event.stopPropagation()}
      onTouchMove={(event) => event.stopPropagation()}
    >
      <div ref={box} className="min-h-0 flex-1" />
      {customEmojis && pubkey && <WayToPacks />}
    </div>
  );
}

/** Where people find out that there can be more of them. */
function WayToPacks() {
  const { formatMessage } = useAppIntl();
  const { show } = useContext(SettingsOverlayContext);
  const leave = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // Whatever holds the picker closes by this key, and would lie over the settings.
    currentTarget.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
    show('emojis');
  };
  return (
    <button
      type="button"
      className="flex-none px-3 py-1.5 text-start text-sm text-muted-foreground underline-offset-3 hover:underline touch:py-3"
      onClick={leave}
    >
      {formatMessage(PACKS)}
    </button>
  );
}
