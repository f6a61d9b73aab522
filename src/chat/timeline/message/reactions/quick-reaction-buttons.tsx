'use no memo';

import { SmilePlus } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { EmojiGlyph } from './emoji-glyph.tsx';
import { PICKER_BOX, ReactionPicker } from './reaction-picker.tsx';
import { usePickerFocusGuard } from './use-picker-focus-guard.ts';
import { useQuickReactions } from './use-quick-reactions.ts';

const MESSAGES = messageDescriptorMap({
  reactWith: { id: 'reactionBar.reactWith', defaultMessage: 'React with {emoji}' },
  removeReaction: { id: 'reactionBar.removeReaction', defaultMessage: 'Remove {emoji} reaction' },
  remove: { id: 'reactionBar.remove', defaultMessage: 'Remove {emoji}' },
  add: { id: 'reactionBar.addReaction', defaultMessage: 'Add reaction' },
});

export interface QuickReactionButtonsProps {
  readonly onReact: (choice: ReactionIntent) => void;
  readonly tallies?: readonly ReactionTally[];
}

/** The most likely reactions, and a button that opens the picker. */
export function QuickReactionButtons({ onReact, tallies = [] }: QuickReactionButtonsProps) {
  const { formatMessage } = useAppIntl();
  const { react, slots } = useQuickReactions(onReact, tallies);
  const [isPicking, setIsPicking] = useState(false);
  const { triggerProps, onCloseAutoFocus } = usePickerFocusGuard();
  return (
    <>
      {slots.map(({ isMine, key, url }) => (
        <button
          key={key}
          type="button"
          aria-pressed={isMine}
          aria-label={formatMessage(isMine ? MESSAGES.removeReaction : MESSAGES.reactWith, { emoji: key })}
          data-tip={url && (isMine ? formatMessage(MESSAGES.remove, { emoji: key }) : key)}
          className="icon-btn h-7 w-7.5 text-base"
          onClick={() => react(key, url)}
        >
          <EmojiGlyph emojiKey={key} url={url} className="inline-block h-5 max-w-6 truncate leading-5" />
        </button>
      ))}
      <Popover open={isPicking} onOpenChange={setIsPicking}>
        <PopoverTrigger asChild>
          <IconButton
            label={formatMessage(MESSAGES.add)}
            className="h-7 w-7.5"
            {...wayTo(EmojiPicker)}
            {...triggerProps}
          >
            <SmilePlus aria-hidden className="size-4" />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="end"
          sideOffset={8}
          aria-label={formatMessage(MESSAGES.add)}
          className={PICKER_BOX}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          <ReactionPicker
            onPick={(key, url) => {
              setIsPicking(false);
              react(key, url, true);
            }}
          />
        </PopoverContent>
      </Popover>
    </>
  );
}
