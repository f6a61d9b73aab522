import { X } from 'lucide-react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ConversationAvatar } from '../people/conversation-avatar.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';

const REMOVE = messageDescriptor({ id: 'dmsPage.recipient.remove', defaultMessage: 'Remove {name}' });
const AVATAR_PX = 20;

export interface RecipientChipProps {
  readonly pubkey: Pubkey;
  readonly onRemove: () => void;
}

/** A person chosen for a group. */
export function RecipientChip({ onRemove, pubkey }: RecipientChipProps) {
  const { formatMessage } = useAppIntl();
  const peers = [pubkey];
  const { name } = useDmConversationName(peers);
  const label = formatMessage(REMOVE, { name });
  return (
    <li className="flex max-w-full min-w-0 items-center gap-1.5 rounded-full bg-wash-2 ps-1 text-sm">
      <ConversationAvatar peers={peers} sizePx={AVATAR_PX} />
      <span className="truncate">{name}</span>
      <button
        type="button"
        aria-label={label}
        data-tip={label}
        onClick={onRemove}
        className="grid size-7 flex-none place-items-center rounded-full text-muted-foreground hover:text-foreground touch:size-11"
      >
        <X aria-hidden className="size-3.5 stroke-2" />
      </button>
    </li>
  );
}
