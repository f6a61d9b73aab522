import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { Link, useLocation } from '#src/shell/routes/router.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { joinPeerKey, splitPeerKey } from '../../conversation-key.ts';
import { StartedConversationsProvider } from '../../index/started-conversations-provider.tsx';
import { useUnreadDms } from '../../read-marks/unread-dms.ts';
import { useDmRailPins } from '../../side/use-dm-rail-pins.ts';
import type { DmConversationKey } from '../../types.ts';
import { ConversationAvatar } from '../people/conversation-avatar.tsx';
import { StrangersMedia } from '../people/strangers-media.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';

const UNREAD = messageDescriptor({ id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' });

const AVATAR_PX = 32;

/** The private conversations on the navigation rail: unread ones, and those that the user has pinned there. */
export const PeopleOnRail = () => (
  <StartedConversationsProvider>
    <People />
  </StartedConversationsProvider>
);

function People() {
  const { pathname } = useLocation();
  const { railDms } = useDmRailPins();
  const unread = useUnreadDms();
  const { isChosenConversation, knownConversationKeys } = useKnownPeers();
  // The page of private messages already lists all of them.
  const showsRecent = useSetting('showRecentRailDms') && !pathname.startsWith('/dm');
  const { mutedPubkeys } = useMuteList();
  const kept = railDms.filter((pubkey) => !mutedPubkeys.has(pubkey)).map((pubkey) => joinPeerKey([pubkey as Pubkey]));
  const shown = new Set([...(showsRecent ? unread : []), ...kept]);
  if (shown.size === 0) return null;
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center gap-1 overflow-y-auto border-t border-chrome-divider pt-1 [scrollbar-width:none]">
      {[...shown].map((key) => (
        <StrangersMedia
          key={key}
          isStranger={
            !kept.includes(key) && !isChosenConversation(splitPeerKey(key), knownConversationKeys.includes(key))
          }
        >
          <ConversationLink conversation={key} isUnread={unread.includes(key)} />
        </StrangersMedia>
      ))}
    </div>
  );
}

interface ConversationLinkProps {
  readonly conversation: DmConversationKey;
  readonly isUnread: boolean;
}

function ConversationLink({ conversation, isUnread }: ConversationLinkProps) {
  const { formatMessage } = useAppIntl();
  const peers = splitPeerKey(conversation);
  const { name } = useDmConversationName(peers);
  return (
    <Link to={buildRoutePath({ kind: 'dm', peer: conversation })} data-tip={name} className="rail-item cut flex-none">
      <ConversationAvatar peers={peers} sizePx={AVATAR_PX} />
      <span className="sr-only">{name}</span>
      {isUnread && (
        <UnreadDot label={formatMessage(UNREAD)} className="absolute top-1 right-1 ring-2 ring-chrome-deep" />
      )}
    </Link>
  );
}
