// The services that run while an account is signed in, in the order in which they start. Those that the first messages
// don't need belong in later-services.tsx, all others here, in the list that provides the contexts they need. Most
// render nothing, and each ends when its component is unmounted.
import { useEffect, type ComponentType } from 'react';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { onBeforeAccountExit } from '#src/accounts/login/account-exit.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { SettingsBeginning } from '#src/accounts/settings/sync/settings-beginning.ts';
import { refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import { every } from '#src/core/clock.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { OutboxRetry } from '#src/core/publish/use-outbox-retry.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { lazyModule } from '#src/core/waves.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { watchUnsureHosts } from '#src/chat/render/text/markdown/icann-domain.ts';
import { useStreamAuth } from '#src/community/admin/stream-auth/use-stream-auth.ts';
import { startChannelSync } from '#src/community/sync/history/channel-sync-topics.ts';
import { usePendingChannelSendRecovery } from '#src/community/sync/send/use-pending-channel-send-recovery.ts';
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { useUnreadIn } from '#src/community/view/read-marks/unread-in-channel.ts';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { loadPageWave } from '#src/shell/ui/parts/page-wave.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { ServiceList } from './service-list.tsx';

const loadSilence = lazyModule('page', () => import('#src/notify/push/silence-device.ts'));

const LaterServices = lazyPart('page', async () => (await import('./later-services.tsx')).LaterServices);
const LaterPushServices = lazyPart('page', async () => (await import('./later-services.tsx')).LaterPushServices);
const LaterRouterServices = lazyPart('page', async () => (await import('./later-services.tsx')).LaterRouterServices);

/** Services that can wait until the first page is complete. */
const Later = () => (
  <LaterPart>
    <LaterServices />
  </LaterPart>
);
const LaterWithPush = () => (
  <LaterPart>
    <LaterPushServices />
  </LaterPart>
);
const LaterInRouter = () => (
  <LaterPart>
    <LaterRouterServices />
  </LaterPart>
);

/** Have access to relays, read positions and the mute list. */
const SERVICES: readonly ComponentType[] = [
  SettingsBeginning,
  PageWave,
  CommunitySync,
  WireSync,
  CommunityWire,
  PublicSuffixes,
  Outbox,
  StreamAuth,
  GroupListSync,
  Later,
];
/** Also have access to push. */
const PUSH_SERVICES: readonly ComponentType[] = [SilentExit, LaterWithPush];
/** Also have access to the router. */
const ROUTER_SERVICES: readonly ComponentType[] = [BlocklistRefresh, ChannelSendRecovery, LaterInRouter];

export const SignedInServices = () => <ServiceList services={SERVICES} />;
export const SignedInPushServices = () => <ServiceList services={PUSH_SERVICES} />;
export const SignedInRouterServices = () => <ServiceList services={ROUTER_SERVICES} />;

/**
 * Push may already be active for an account before its service has started on this page. A logout stops push itself.
 */
function SilentExit() {
  useEffect(
    () =>
      onBeforeAccountExit(async (reason) => {
        if (reason === 'account-change') await (await loadSilence()).silenceDevice();
      }),
    [],
  );
  return null;
}

/**
 * Loads everything that users can do in a conversation, as soon as the conversation is shown. At a first sign-in that
 * is later than the rest.
 */
function PageWave() {
  const isSettled = useBootSettled();
  const isCovered = useIsPageCovered();
  const isStanding = isSettled && !isCovered;
  useEffect(() => (isStanding ? loadPageWave() : undefined), [isStanding]);
  return null;
}

/** A community that wouldn't notify, and already has unread messages, isn't followed until it is opened. */
function CommunityWire() {
  const { tavrineChannelLevel } = useNotificationLevels();
  const unreadIn = useUnreadIn();
  return (
    <CommunityWireSync
      marks={{
        notifies: (communityId, channelId) =>
          tavrineChannelLevel(COMMUNITY_ROOM_PREFIX, communityId, channelId) !== 'nothing',
        unreadIn,
      }}
    />
  );
}

/**
 * The first messages are rendered without the full list of public suffixes. Links that the short list can't judge are
 * then corrected.
 */
function PublicSuffixes() {
  const isSettled = useBootSettled();
  useEffect(() => (isSettled ? watchUnsureHosts() : undefined), [isSettled]);
  return null;
}

const reportRefused = (title: string) => void toast({ title, variant: 'destructive', duration: Infinity });

function Outbox() {
  return <OutboxRetry report={reportRefused} />;
}

function StreamAuth() {
  useStreamAuth();
  return null;
}

/** The relay pool also reads from the servers in the device's copy of this list. */
function GroupListSync() {
  useUserGroupList();
  return null;
}

const BLOCKLIST_REFRESH_MS = 1_800_000;

function BlocklistRefresh() {
  const { nostr } = useNostr();
  useEffect(() => {
    const refresh = () => void refreshBlocklist(nostr);
    refresh();
    return every(BLOCKLIST_REFRESH_MS, refresh);
  }, [nostr]);
  return null;
}

/** Never stopped, because a logout must still clear these stores when nobody is signed in any more. */
function CommunitySync() {
  useEffect(() => {
    startCommunityStores();
    startChannelSync();
  }, []);
  return null;
}

function ChannelSendRecovery() {
  usePendingChannelSendRecovery();
  return null;
}
