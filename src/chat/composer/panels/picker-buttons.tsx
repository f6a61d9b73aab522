'use no memo';

import { Smile } from 'lucide-react';
import type { RefObject } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { GifIcon } from './gif-icon.tsx';
import { GifPicker } from './lazy-gif-picker.ts';

const MESSAGES = messageDescriptorMap({
  emoji: { id: 'chatComposer.emoji', defaultMessage: 'Emoji' },
  emojiStickers: { id: 'chatComposer.emojiStickers', defaultMessage: 'Emoji / Stickers' },
  gifs: { id: 'chatComposer.gifs', defaultMessage: 'GIFs' },
});

export type PickerTab = 'emoji' | 'stickers' | 'gif' | 'games';

export interface PickerButtonsProps {
  /** The open tab, or false. */
  readonly tab: PickerTab | false;
  readonly onChange: (tab: PickerTab | false) => void;
  /** The chat accepts images. */
  readonly hasGifs: boolean;
  /** The text box is narrow, so GIFs have no button but a tab of the panel. */
  readonly isCollapsed: boolean;
  readonly buttonsRef: RefObject<HTMLDivElement | null>;
}

const CLASSES = 'size-9 rounded-md touch:size-11';

/** The buttons that open and close the panel below the text box. */
export function PickerButtons({ tab, onChange, hasGifs, isCollapsed, buttonsRef }: PickerButtonsProps) {
  const { formatMessage } = useAppIntl();
  const isEmoji = tab === 'emoji' || tab === 'stickers' || (isCollapsed && tab === 'gif');
  return (
    <div ref={buttonsRef} className="flex flex-none">
      <IconButton
        label={formatMessage(MESSAGES.emojiStickers)}
        data-tip={formatMessage(MESSAGES.emoji)}
        {...wayTo(EmojiPicker)}
        aria-expanded={isEmoji}
        onClick={() => onChange(isEmoji ? false : 'emoji')}
        className={CLASSES}
      >
        <Smile className="size-5" />
      </IconButton>
      {hasGifs && (
        <div
          inert={isCollapsed}
          className={cn(
            'overflow-clip transition-[width,opacity] duration-200 [overflow-clip-margin:4px]',
            isCollapsed ? 'w-0 opacity-0' : 'w-9 touch:w-11 touch:max-w-(--finger-width)',
          )}
        >
          <IconButton
            label={formatMessage(MESSAGES.gifs)}
            {...wayTo(GifPicker)}
            aria-expanded={tab === 'gif'}
            onClick={() => onChange(tab === 'gif' ? false : 'gif')}
            className={CLASSES}
          >
            <GifIcon />
          </IconButton>
        </div>
      )}
    </div>
  );
}
