import { Smile, Sticker } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis, type CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { lastingPlace } from '#src/shell/ui/focus/focus-return.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { Game } from '../games/game-library.ts';
import { useMountTransition } from '../use-mount-transition.ts';
import { GifIcon } from './gif-icon.tsx';
import { WebxdcGamePicker } from './lazy-game-picker.ts';
import { GifPicker } from './lazy-gif-picker.ts';
import type { PickerTab } from './picker-buttons.tsx';

const StickerPicker = lazyPart('elsewhere', async () => (await import('./sticker-picker.tsx')).StickerPicker);

const MESSAGES = messageDescriptorMap({
  emoji: { id: 'chatComposer.emoji', defaultMessage: 'Emoji' },
  stickers: { id: 'chatComposer.stickers', defaultMessage: 'Stickers' },
  gif: { id: 'chatComposer.gif', defaultMessage: 'GIF' },
});

export interface PickerPanelProps {
  readonly tab: PickerTab | false;
  readonly onChange: (tab: PickerTab | false) => void;
  /** Contains the buttons that open and close the panel. */
  readonly openers: RefObject<HTMLElement | null>;
  /** Set if there is no separate button for GIFs. */
  readonly hasGifTab: boolean;
  readonly onInsert: (text: string) => void;
  /** `undefined` if the chat accepts no pictures. */
  readonly onPickSticker: ((emoji: CustomEmoji) => void) | undefined;
  readonly onPickGif: (gif: Gif) => void;
  readonly onPickGame: (game: Game) => void;
}

/** The panel with emoji and GIFs below the text box. A press outside closes it. */
export function PickerPanel({
  tab,
  onChange,
  openers,
  hasGifTab,
  onInsert,
  onPickSticker,
  onPickGif,
  onPickGame,
}: PickerPanelProps) {
  const { formatMessage } = useAppIntl();
  const { emojis } = useCustomEmojis();
  const isTouch = useIsCoarsePointer();
  const hasStickers = onPickSticker !== undefined && emojis.length > 0;
  const open = tab !== false;
  // Keeps the content while the panel closes.
  const [shown, setShown] = useState<PickerTab>('emoji');
  if (tab && tab !== shown) setShown(tab);
  const onClose = () => onChange(false);
  const { mounted, visible } = useMountTransition(open);
  const panel = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    open,
    'overlay',
  );
  useEffect(() => {
    if (!tab) return undefined;
    // A menu leads to the games.
    const before = lastingPlace(document.activeElement);
    let isOutside = false;
    const onPress = ({ target }: PointerEvent) => {
      isOutside = !(target instanceof Node && [panel, openers].some(({ current }) => current?.contains(target)));
    };
    // Closing moves the conversation, so it waits for the click, which would otherwise hit another message.
    const onClick = ({ detail }: MouseEvent) => {
      const isByKey = detail === 0; // The last press was for something else.
      if (isOutside && !isByKey) close();
    };
    // The text box handles its own keys.
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      const opener = openers.current?.querySelector('[aria-expanded=true]') ?? before;
      if (opener instanceof HTMLElement) opener.focus();
      close();
    };
    document.addEventListener('pointerdown', onPress, { capture: true });
    document.addEventListener('click', onClick, { capture: true });
    document.addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('pointerdown', onPress, { capture: true });
      document.removeEventListener('click', onClick, { capture: true });
      document.removeEventListener('keydown', onKey);
    };
  }, [tab, openers]);

  if (!mounted) return null;
  return (
    <div
      ref={panel}
      inert={!open}
      className={cn(
        'grid grid-rows-[0fr] opacity-0 transition-[grid-template-rows,opacity] duration-200 ease-out',
        // The picker's sticky headings use the background colour of menus.
        '[--popover:var(--secondary)]',
        visible && 'grid-rows-[1fr] opacity-100',
      )}
    >
      <div className="min-h-0 overflow-hidden">
        {shown !== 'games' && (hasGifTab || (hasStickers && shown !== 'gif')) && (
          <PillTabs
            labels="always"
            value={shown}
            onChange={onChange}
            tabs={[
              { id: 'emoji', icon: <Smile />, label: formatMessage(MESSAGES.emoji) },
              ...(hasStickers
                ? [{ id: 'stickers' as const, icon: <Sticker />, label: formatMessage(MESSAGES.stickers) }]
                : []),
              ...(hasGifTab ? [{ id: 'gif' as const, icon: <GifIcon />, label: formatMessage(MESSAGES.gif) }] : []),
            ]}
          />
        )}
        <AskedPart key={shown} place={<PickerPlace />} onFailure={onClose}>
          {shown === 'gif' ? (
            <GifPicker onSelect={onPickGif} />
          ) : shown === 'games' ? (
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- whoever opens the panel looks for something in it
            <WebxdcGamePicker onSelect={onPickGame} autoFocus={!isTouch} />
          ) : shown === 'stickers' && onPickSticker ? (
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- as above
            <StickerPicker customEmojis={emojis} onSelect={onPickSticker} autoFocus={!isTouch} />
          ) : (
            <EmojiPicker
              customEmojis={emojis}
              onSelect={(picked) => onInsert(picked.type === 'custom' ? `:${picked.shortcode}:` : picked.emoji)}
            />
          )}
        </AskedPart>
      </div>
    </div>
  );
}

const PickerPlace = () => (
  <div className="grid h-[min(360px,55dvh)] place-items-center">
    <Spinner className="size-5" />
  </div>
);
