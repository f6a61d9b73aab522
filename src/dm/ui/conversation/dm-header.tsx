import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SyncStatusIndicator } from '#src/shell/ui/status/sync-status-indicator.tsx';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatSearchBar } from '#src/chat/timeline/panels/header/chat-search-bar.tsx';
import { ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { splitPeerKey } from '../../conversation-key.ts';
import type { DmTransportControls } from '../../transport/types.ts';
import type { DmConversationKey } from '../../types.ts';
import { ConversationAvatar } from '../people/conversation-avatar.tsx';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';
import { BACK_TO_CONVERSATIONS } from './back-label.ts';
import { DmHeaderMenu } from './dm-header-menu.tsx';

const MESSAGES = messageDescriptorMap({
  search: { id: 'dmsPage.searchMessages', defaultMessage: 'Search messages' },
  placeholder: { id: 'dmsPage.searchPlaceholder', defaultMessage: 'Search messages…' },
  closeSearch: { id: 'dmsPage.list.closeSearch', defaultMessage: 'Close search' },
});

const AVATAR_PX = 28;

const DmCallButton = lazyPart('page', async () => (await import('./dm-call-button.tsx')).DmCallButton);

export interface DmHeaderProps {
  readonly conversation: DmConversationKey;
  readonly controls: DmTransportControls;
  /** The text to search for in the conversation; undefined when the search is closed. */
  readonly query: string | undefined;
  readonly onSearch: (query: string | undefined) => void;
  readonly onBack: () => void;
  readonly onBlock: () => void;
  readonly onReport: () => void;
}

export function DmHeader({ conversation, controls, onBack, onBlock, onReport, onSearch, query }: DmHeaderProps) {
  const { formatMessage } = useAppIntl();
  const swipes = useSwipeRailLayout();
  const peers = splitPeerKey(conversation);
  const [peer] = peers;
  const { metadata, name } = useDmConversationName(peers);
  return (
    <ChatHeaderBar className="relative bg-background">
      {swipes && <ChatHeaderBack label={formatMessage(BACK_TO_CONVERSATIONS)} onClick={onBack} />}
      <ConversationAvatar peers={peers} sizePx={AVATAR_PX} className="first:ms-2" />
      <h1 className="min-w-0 truncate text-base font-semibold">
        <ConversationTitle peers={peers} name={name} />
      </h1>
      <BotPill metadata={metadata} />
      <SovraPill metadata={metadata} />
      <ChatHeaderActions>
        <SyncStatusIndicator activities={useSyncActivities()} className="touch:size-11" />
        {peer && peers.length === 1 && (
          <LaterPart>
            <DmCallButton peer={peer} hasWritten={controls.transport.messages.some(({ pubkey }) => pubkey === peer)} />
          </LaterPart>
        )}
        <DmHeaderMenu {...{ conversation, controls, onBlock, onReport }} onSearch={() => onSearch('')} />
      </ChatHeaderActions>
      {query !== undefined && (
        <ChatSearchBar
          query={query}
          onChange={onSearch}
          label={formatMessage(MESSAGES.search)}
          placeholder={formatMessage(MESSAGES.placeholder)}
          closeLabel={formatMessage(MESSAGES.closeSearch)}
          onClose={() => onSearch(undefined)}
        />
      )}
    </ChatHeaderBar>
  );
}
