// The page of a community with all its panes. Each pane is loaded when it is opened. Features add their panes here.
import { getBootActivePubkey } from '#src/core/config/active-account.ts';
import { HAS_GROUP_PAGES, isConfiguredCommunity, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { parseChannelId, parseCommunityId } from '#src/core/contracts/ids.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { keepLastShown } from '#src/media/pictures/downscale-cache.ts';
import { prepareComposer } from '#src/chat/composer/prepare-composer.ts';
import { ChatComposer } from '#src/chat/conversation/conversation-composer.tsx';
import { TavrinePage } from '#src/community/page/tavrine-page.tsx';
import type { ChannelViews, PageParts } from '#src/community/view/panes/page-parts.ts';
import { prepareChannel } from '#src/community/view/prepare-channel.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ChannelCallsProvider } from './channel-calls-provider.tsx';
import { MessagesMark, NotificationsMark } from './place-marks.tsx';
import { PAGES } from './pages.ts';
import { QUERY_CLIENT } from './query-client.ts';
import { ServersButton } from './servers-part.ts';

const MODERATION_PANE = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/page/moderation/moderation-pane.tsx')).ModerationPane,
);

const NewcomerPrompt = lazyPart(
  'page',
  async () => (await import('#src/community/settings/areas/newcomers/newcomer-prompt.tsx')).NewcomerPrompt,
);

const PANES: PageParts['panes'] = {
  profile: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/settings/areas/member-areas-pane.tsx')).MemberAreasPane,
  ),
  all: PAGES.FeedPane,
  pulse: lazyPart('elsewhere', async () => (await import('#src/community/features/pulse/pulse-pane.tsx')).PulsePane),
  mentions: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/page/feed/mentions-pane.tsx')).MentionsPane,
  ),
  threads: lazyPart('elsewhere', async () => (await import('#src/community/page/feed/threads-pane.tsx')).ThreadsPane),
  topics: PAGES.TopicsPane,
  dialogs: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/features/dialogs/dialogs-pane.tsx')).DialogsPane,
  ),
  projects: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/features/git/projects/projects-pane.tsx')).ProjectsPane,
  ),
  applications: MODERATION_PANE,
  members: MODERATION_PANE,
  roles: MODERATION_PANE,
  invites: MODERATION_PANE,
  banned: MODERATION_PANE,
  reports: MODERATION_PANE,
  audit: MODERATION_PANE,
  suspicious: lazyPart(
    'elsewhere',
    async () =>
      (await import('#src/community/moderation/watchdog/suspicious-activity-view.tsx')).SuspiciousActivityView,
  ),
  settings: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/settings/community-settings-pane.tsx')).CommunitySettingsPane,
  ),
};

/** Components that features add to channels. */
const CHANNELS: PageParts['channels'] = {
  views: {
    chat: undefined,
    voice: undefined,
    forum: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/page/forum/forum-channel.tsx')).ForumChannel,
    ),
  } satisfies ChannelViews,
  buttons: {
    voice: lazyPart('page', async () => (await import('#src/calls/people/channels/voice-button.tsx')).VoiceButton),
  },
  rowMark: lazyPart(
    'page',
    async () => (await import('#src/calls/people/channels/channel-call-mark.tsx')).ChannelCallMark,
  ),
  belowRow: lazyPart(
    'page',
    async () => (await import('#src/calls/people/channels/channel-call-people.tsx')).ChannelCallPeople,
  ),
};

const MARK = 'absolute top-1 right-1 ring-2 ring-chrome';

export const CommunityPage = () => (
  <ChannelCallsProvider>
    <TavrinePage
      panes={PANES}
      channels={CHANNELS}
      places={{
        notifications: true,
        messages: !useSetting('dmsDisabled'),
        settings: true,
      }}
      messagesMark={<MessagesMark className={MARK} />}
      notificationsMark={<NotificationsMark className={MARK} />}
      servers={
        HAS_GROUP_PAGES && (
          <LaterPart>
            <ServersButton className="icon-btn touch:size-11 [&>.lucide]:size-4.5" />
          </LaterPart>
        )
      }
    />
    <LaterPart>
      <NewcomerPrompt />
    </LaterPart>
  </ChannelCallsProvider>
);

/** Prepares the device's data for the conversation at this address before the page renders. */
export async function prepareCommunityPage(path: string): Promise<void> {
  const viewer = getBootActivePubkey();
  const route = parseRoutePath(path === '/' ? MAIN_CHAT_ROUTE : path);
  if (!viewer || route?.kind !== 'tavrine' || route.pane || !isConfiguredCommunity(route.communityId)) return;
  ChatComposer.preload();
  const lastScreen = document.getElementById('last-screen');
  if (lastScreen) keepLastShown(lastScreen);
  const communityId = parseCommunityId(route.communityId);
  const channelId = parseChannelId(route.channelId) ?? MAIN_CHANNEL_ID;
  await Promise.all([
    communityId && prepareChannel(QUERY_CLIENT, viewer, communityId, channelId),
    prepareComposer(channelId),
  ]);
}
