'use no memo';

import { SmilePlus } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuGroup, DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { EmojiGlyph } from '../reactions/emoji-glyph.tsx';
import { useQuickReactions } from '../reactions/use-quick-reactions.ts';

const MESSAGES = messageDescriptorMap({
  reactions: { id: 'menuReactions.reactions', defaultMessage: 'Reactions' },
  removeReaction: { id: 'menuReactions.removeReaction', defaultMessage: 'Remove {emoji} reaction' },
  reactWith: { id: 'menuReactions.reactWith', defaultMessage: 'React with {emoji}' },
  addReaction: { id: 'menuReactions.addReaction', defaultMessage: 'Add reaction' },
});

const SLOTS = 5;
const ITEM =
  'h-9 w-9 min-w-0 justify-center p-0 text-lg data-[mine=true]:bg-primary/12 data-[mine=true]:shadow-[inset_0_0_0_1.5px_var(--focus)]';

export interface MenuReactionsProps {
  readonly reactions: MessageReactions;
  readonly onOpenPicker: () => void;
}

/** The first row of a message's context menu. */
export function MenuReactions({ reactions, onOpenPicker }: MenuReactionsProps) {
  const { formatMessage } = useAppIntl();
  const { react, slots } = useQuickReactions((choice) => reactions.react(choice), reactions.tallies, SLOTS);
  return (
    <>
      <DropdownMenuGroup aria-label={formatMessage(MESSAGES.reactions)} className="flex justify-between">
        {slots.map(({ isMine, key, url }) => (
          <DropdownMenuItem
            key={key}
            aria-label={formatMessage(isMine ? MESSAGES.removeReaction : MESSAGES.reactWith, { emoji: key })}
            className={ITEM}
            data-mine={isMine}
            onSelect={() => react(key, url)}
          >
            <EmojiGlyph emojiKey={key} url={url} className="inline-block h-6 max-w-8 truncate leading-6" />
          </DropdownMenuItem>
        ))}
        <DropdownMenuItem aria-label={formatMessage(MESSAGES.addReaction)} className={ITEM} onSelect={onOpenPicker}>
          <SmilePlus aria-hidden />
        </DropdownMenuItem>
      </DropdownMenuGroup>
      <DropdownMenuSeparator />
    </>
  );
}
