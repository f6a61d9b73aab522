'use no memo';

import { Ellipsis } from 'lucide-react';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { EarlyButton } from '#src/shell/ui/parts/early-button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { SyncStatusIndicator } from '#src/shell/ui/status/sync-status-indicator.tsx';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderTitle } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { isTopic } from '#src/community/view/channel/is-topic.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { CommunityAvatar } from './community-avatar.tsx';
import { PANE_NAMES, type PaneName } from './panes/pane-names.ts';
import type { PaneTitleProps } from './panes/pane-title.tsx';
import { useChannelHeading } from './use-channel-heading.tsx';

const PaneTitle = lazyPart('page', async () => (await import('./panes/pane-title.tsx')).PaneTitle);
const ChannelButtons = lazyPart('page', async () => (await import('./channel/channel-buttons.tsx')).ChannelButtons);
const PageMenu = lazyPart('page', async () => (await import('./panes/page-menu.tsx')).PageMenu);

const MORE = { id: 'chatHeader.moreOptions', defaultMessage: 'More options' };
const TOPICS = { id: 'topics.title', defaultMessage: 'Topics' };

export interface PageHeaderProps {
  /** Shows the channel list on phones. */
  readonly onBack: () => void;
}

/**
 * The title of the page. Next to the channel list, this is the channel; otherwise the community, with the channel below
 * it.
 */
export function PageHeader({ onBack }: PageHeaderProps) {
  const { channel, name, openPane, view } = useCommunityPage();
  const { formatMessage } = useAppIntl();
  const swipes = useSwipeRailLayout();
  const heading = useChannelHeading();
  const isInTopic = view === 'channel' && channel !== undefined && isTopic(channel);
  const place = {
    avatar: <CommunityAvatar />,
    context: name || '…',
    onContextClick: () => openPane('settings'),
    contextLabel: formatMessage(PANE_NAMES.settings),
  };
  return (
    <ChatHeaderBar className="relative">
      {isInTopic ? (
        <ChatHeaderBack desktop label={formatMessage(TOPICS)} onClick={() => openPane('topics')} />
      ) : (
        swipes && <ChatHeaderBack onClick={onBack} />
      )}
      {view === 'channel' ? (
        <ChatHeaderTitle {...place} {...heading} />
      ) : (
        <SeldomPart place={<EarlyPaneTitle {...place} pane={view} />}>
          <PaneTitle {...place} pane={view} />
        </SeldomPart>
      )}
      <ChatHeaderActions>
        <SyncStatusIndicator
          activities={useSyncActivities()}
          priorityScope={channel && channelScope(channel.idHex)}
          className="touch:size-11"
        />
        <EarlyButton needsPage label={formatMessage(MORE)} icon={<Ellipsis />} className="touch:size-11">
          <ChannelButtons />
          <PageMenu />
        </EarlyButton>
      </ChatHeaderActions>
    </ChatHeaderBar>
  );
}

/** Shown until the icons of all panes have loaded. */
function EarlyPaneTitle({ pane, ...place }: PaneTitleProps) {
  const { formatMessage } = useAppIntl();
  const { icon: Icon, ...name }: PaneName = PANE_NAMES[pane];
  return (
    <ChatHeaderTitle
      {...place}
      glyph={(size) => (Icon ? <Icon aria-hidden className={size} /> : <svg aria-hidden className={size} />)}
      title={formatMessage(name)}
    />
  );
}
