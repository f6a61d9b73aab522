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
  /** Undefined where custom emoji can't be used. */
  readonly customEmojis?: readonly CustomEmoji[];
  /** Whether to count what is picked, so that frequent emoji come first. */
  readonly countUsage?: boolean;
}

const NO_EMOJIS: readonly CustomEmoji[] = [];
const PACKS = messageDescriptor({ id: 'settingsPage.emojis.title', defaultMessage: 'Emoji packs' });

/** Picks any emoji. Load it only when it is needed, because it contains the names of all emoji. */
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
    // The widget appears later, when the box may already contain a newer one. So each gets its own element.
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
      // Keeps the page behind it from scrolling or closing.
      onWheel={(event) => event.stopPropagation()}
      onTouchMove={(event) => event.stopPropagation()}
    >
      <div ref={box} className="min-h-0 flex-1" />
      {customEmojis && pubkey && <WayToPacks />}
    </div>
  );
}

/** Leads to the settings for emoji packs. */
function WayToPacks() {
  const { formatMessage } = useAppIntl();
  const { show } = useContext(SettingsOverlayContext);
  const leave = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // Closes the popover around the picker, which would otherwise cover the settings.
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
