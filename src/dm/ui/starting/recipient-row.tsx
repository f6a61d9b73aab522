import { Check } from 'lucide-react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { ConversationAvatar } from '../people/conversation-avatar.tsx';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';

const MESSAGES = messageDescriptorMap({
  followed: { id: 'dmsPage.recipient.followed', defaultMessage: 'You follow this person' },
  noteToSelf: { id: 'dmsPage.recipient.noteToSelf', defaultMessage: 'Notes only you can read' },
});

const AVATAR_PX = 36;

export interface RecipientRowProps {
  readonly pubkey: Pubkey;
  /** Whether Enter chooses this person. */
  readonly isActive?: boolean;
  readonly isFollowed?: boolean;
  readonly onSelect: () => void;
}

export function RecipientRow({ isActive = false, isFollowed = false, onSelect, pubkey }: RecipientRowProps) {
  const { formatMessage } = useAppIntl();
  const isSelf = useCurrentUser().user?.pubkey === pubkey;
  const peers = [pubkey];
  const { metadata, name } = useDmConversationName(peers);
  return (
    <button
      type="button"
      data-active={isActive || undefined}
      onClick={onSelect}
      className="cut-sm flex min-h-13 w-full items-center gap-3 px-2 py-1.5 text-start transition-colors duration-120 hover:bg-wash data-active:bg-wash-2"
    >
      <ConversationAvatar peers={peers} sizePx={AVATAR_PX} />
      <span className="grid min-w-0 flex-1">
        <span className="flex min-w-0 items-center gap-1.5">
          <span className="truncate font-medium">
            <ConversationTitle peers={peers} name={name} />
          </span>
          {isFollowed && !isSelf && (
            <Check
              role="img"
              aria-label={formatMessage(MESSAGES.followed)}
              className="size-3.5 flex-none stroke-2 text-muted-foreground"
            />
          )}
        </span>
        <span className="truncate text-xs text-muted-foreground">
          {isSelf ? formatMessage(MESSAGES.noteToSelf) : (metadata?.nip05 ?? shortNpub(pubkey))}
        </span>
      </span>
    </button>
  );
}

function shortNpub(pubkey: Pubkey): string {
  const npub = safeNpubEncode(pubkey) ?? '';
  return `${npub.slice(0, 12)}…${npub.slice(-6)}`;
}
