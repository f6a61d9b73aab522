import { Pin } from 'lucide-react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CommandItem } from '#src/shell/ui/menus/command.tsx';
import { ConversationAvatar } from '#src/dm/ui/people/conversation-avatar.tsx';
import { StrangersMedia } from '#src/dm/ui/people/strangers-media.tsx';
import { useDmConversationName } from '#src/dm/ui/people/use-conversation-name.ts';

interface ShareDmRowProps {
  readonly peer: Pubkey;
  readonly isPinned: boolean;
  readonly isMediaHeld: boolean;
  readonly onSelect: () => void;
}

/** A person to whom the user can send something. */
export function ShareDmRow({ isMediaHeld, isPinned, onSelect, peer }: ShareDmRowProps) {
  const { name, searchText } = useDmConversationName([peer]);
  return (
    <CommandItem
      value={`${name} ${searchText} ${peer}`}
      onSelect={onSelect}
      className="[contain-intrinsic-height:2.25rem] [content-visibility:auto]"
    >
      <StrangersMedia isStranger={isMediaHeld}>
        <ConversationAvatar peers={[peer]} sizePx={28} />
      </StrangersMedia>
      <span className="truncate">{name}</span>
      {isPinned && <Pin aria-hidden className="ms-auto size-4 flex-none text-muted-foreground" />}
    </CommandItem>
  );
}
