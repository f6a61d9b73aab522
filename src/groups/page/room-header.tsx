import { MessageCircle, Search } from 'lucide-react';
import { useState, type ReactNode, type Ref } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { SyncStatusIndicator } from '#src/shell/ui/status/sync-status-indicator.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { ChatHeaderTitle } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { ChatSearchBar } from '#src/chat/timeline/panels/header/chat-search-bar.tsx';
import { ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { StageSlots } from '#src/chat/timeline/room/stage-slots.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { goToResults } from '#src/community/view/feed/go-to-results.ts';
import { useDmConversationName } from '#src/dm/ui/people/use-conversation-name.ts';
import { VelkDmName } from '../server/velk-dm-name.tsx';
import { useGroupParts } from '../parts.ts';
import { GroupBannerImage } from '../server/group-banner-image.tsx';
import { ServerAvatar, useServerName } from '../server/server-avatar.tsx';
import { GroupJoinBar, useInviteCode } from './group-join-bar.tsx';
import { GroupMenu } from './group-menu.tsx';
import type { HeaderControl } from './types.ts';
import { type GroupPageState, mayAskToJoin } from './use-group-page.ts';
import { useOverflowCount } from './use-overflow-count.ts';
import type { RoomSearch } from './use-room-search.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'groupPage.searchMessages', defaultMessage: 'Search messages' },
  placeholder: { id: 'groupPage.searchPlaceholder', defaultMessage: 'Search this channel…' },
  closeSearch: { id: 'chatSearchBar.close', defaultMessage: 'Close search' },
});

const NO_CONTROLS: readonly HeaderControl[] = [];

export interface RoomHeaderProps {
  readonly page: GroupPageState;
  readonly search: RoomSearch;
  /** Uncovers the list of channels on phones. */
  readonly onBack: () => void;
  /** The last ones are the first to move into the menu. */
  readonly controls?: readonly HeaderControl[];
  /** Never moved into the menu. */
  readonly buttons?: ReactNode;
  /** The open bars. */
  readonly children?: ReactNode;
}

/** The header of a group with its open bars. */
export function RoomHeader({ buttons, children, controls = NO_CONTROLS, onBack, page, search }: RoomHeaderProps) {
  const { group, groupId, relayUrl, server } = page;
  const inviteCode = useInviteCode();
  const { formatMessage } = useAppIntl();
  const isDesktop = useIsDesktop();
  const swipes = useSwipeRailLayout();
  const { VoiceButton } = useGroupParts();
  const { count, titleRef } = useOverflowCount(controls.length);
  const shown = controls.slice(0, controls.length - count);
  return (
    <>
      <ChatHeaderBar className="relative">
        {swipes && <ChatHeaderBack onClick={onBack} />}
        <RoomTitle page={page} ref={titleRef} />
        <ChatHeaderActions>
          <SyncStatusIndicator activities={useSyncActivities()} className="touch:size-11" />
          {VoiceButton && (
            <SeldomPart>
              <VoiceButton {...{ relayUrl, groupId, group }} />
            </SeldomPart>
          )}
          {isDesktop && (
            <ChatHeaderIconButton
              icon={Search}
              label={formatMessage(MESSAGES.search)}
              onClick={() => search.change('')}
            />
          )}
          {buttons}
          {shown.map(({ icon, isOpen, label, name, onToggle }) => (
            <ChatHeaderIconButton
              key={name}
              icon={icon}
              label={label}
              tooltip={name}
              pressed={isOpen}
              onClick={onToggle}
            />
          ))}
          <GroupMenu page={page} controls={controls.slice(shown.length)} onSearch={() => search.change('')} />
        </ChatHeaderActions>
        {search.query !== undefined && (
          <ChatSearchBar
            query={search.query}
            onChange={search.change}
            onKeyDown={goToResults}
            label={formatMessage(MESSAGES.search)}
            placeholder={formatMessage(MESSAGES.placeholder)}
            closeLabel={formatMessage(MESSAGES.closeSearch)}
            onClose={search.close}
          />
        )}
      </ChatHeaderBar>
      <GroupBannerImage src={group?.banner} className="h-20 w-full flex-none object-cover swipes:h-14" />
      {children}
      <StageSlots />
      {mayAskToJoin(page, inviteCode) && (
        <GroupJoinBar
          key={inviteCode}
          {...{ relayUrl, groupId }}
          isClosed={server !== 'workspace' && group?.isClosed === true}
        />
      )}
    </>
  );
}

interface RoomTitleProps {
  readonly page: GroupPageState;
  readonly ref: Ref<HTMLDivElement>;
}

function RoomTitle({ page, ref }: RoomTitleProps) {
  const { channelType, group, groupId, isLoading, me, members, relayUrl, topic } = page;
  const isConversation = channelType === 'dm';
  const conversation = useDmConversationName(isConversation ? members.filter((member) => member !== me) : []);
  // Keeps the name visible after the group was deleted.
  const [knownName, setKnownName] = useState(group?.name);
  if (group?.name && group.name !== knownName) setKnownName(group.name);
  const name = group?.name || knownName || (isLoading ? '…' : groupId);
  const serverName = useServerName(relayUrl);
  usePageTitle((isConversation && conversation.name) || name);
  return (
    <ChatHeaderTitle
      ref={ref}
      glyph={(size) =>
        isConversation ? (
          <MessageCircle aria-hidden className={size} />
        ) : (
          <ChannelGlyph isPrivate={group?.isPrivate} view={channelType} occupied={group?.hasLivekit} className={size} />
        )
      }
      title={isConversation ? <VelkDmName members={members} selfPubkey={me} /> : name}
      topic={topic}
      avatar={<ServerAvatar relayUrl={relayUrl} className="size-8 align-top" />}
      context={serverName}
    />
  );
}
