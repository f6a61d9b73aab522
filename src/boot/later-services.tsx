// Services of the signed-in account that start once the page is complete, in this order.
import { Suspense, useSyncExternalStore, type ComponentType } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { UnfinishedBlocks } from '#src/accounts/lists/mutes/unfinished-blocks.ts';
import { SettingsServices } from '#src/accounts/settings/settings-services.tsx';
import { ReadStateSync } from '#src/accounts/read-marks/read-state-sync.tsx';
import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { getDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { hasMeshRadio } from '#src/core/native/bluetooth-mesh.ts';
import { KnownNames } from '#src/core/profiles/known-names.ts';
import { TabKeyPastMessages } from '#src/chat/timeline/message/row/tab-key.ts';
import { WorkspaceMedia } from '#src/media/sources/workspace-media-service.tsx';
import { OwedCopies } from '#src/media/upload/send-owed-copies.ts';
import { CustomEmojisSync } from '#src/personal/emoji/custom-emojis-sync.tsx';
import { FavoriteGifsSync } from '#src/personal/gifs/favorite-gifs-sync.tsx';
import { GuestbookJoinRetry } from '#src/community/admin/guestbook/guestbook-join-retry.ts';
import { CommunityDutiesHost } from '#src/community/admin/keys/community-duties-host.tsx';
import { CommunityPresenceBeacon } from '#src/community/admin/presence/community-presence-beacon.tsx';
import { FirstMessageLinks } from '#src/community/features/dialogs/first-message-links.tsx';
import { FollowedGitActivity } from '#src/community/features/git/following/followed-git-activity.ts';
import { ControlPlaneSweep } from '#src/community/sync/control/control-plane-sweep.tsx';
import { FollowDeviceCopy } from '#src/community/sync/list/follow-device-copy.ts';
import { GoneRooms } from '#src/community/sync/list/gone-rooms.ts';
import { hasExpiredPendingJoins, subscribePendingJoins } from '#src/community/sync/list/pending-joins.ts';
import { usePendingJoins } from '#src/community/sync/list/use-communities.ts';
import { DissolvedCommunities } from '#src/community/sync/duties/keep-dissolved.ts';
import { BlockedAuthors } from '#src/community/sync/duties/purge/blocked-authors.ts';
import { HistoryWalk } from '#src/community/sync/history/history-walk.tsx';
import { MessageTextsAhead } from '#src/community/view/message-texts-ahead.ts';
import { UnfinishedDissolutions } from '#src/community/page/column/unfinished-dissolutions.tsx';
import { UnfinishedBans } from '#src/community/moderation/actions/unfinished-bans.tsx';
import { DmServices } from '#src/dm/dm-services.tsx';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { NativeNotificationService } from '#src/notify/android/native-notification-service.tsx';
import { PushNotifications } from '#src/notify/push/push-notifications.tsx';
import { NotificationPresenter } from '#src/notify/presenter/notification-presenter.tsx';
import { DesktopUnreadBadge } from '#src/notify/read-marks/desktop-unread-badge.tsx';
import { AndroidReadMarkerDrain, RoomsOnScreen } from '#src/notify/read-marks/phone-rooms.ts';
import { ReadMarkerDismissal } from '#src/notify/read-marks/read-marker-dismissal.ts';
import { KeepLocalData } from '#src/onboarding/backup/keep-local-data.ts';
import { KeyBackupService } from '#src/onboarding/backup/key-backup-service.tsx';
import { LostSecrets } from '#src/onboarding/backup/lost-secrets.tsx';
import { FirstQuestions } from '#src/onboarding/firstrun/questions/first-questions.tsx';
import { LearnSignerRelays } from '#src/onboarding/signin/learn-signer-relays.ts';
import { DbMigrationGate } from '#src/onboarding/firstrun/migrations/db-migration-gate.tsx';
import { PaymentChecks } from '#src/wallet/payments/payment-checks.ts';
import { GraphicsCardCheck } from '#src/shell/gestures/graphics-card.ts';
import { UnsavedRecordings } from '#src/calls/recorder/unsaved-recordings.ts';
import { OwedChannelMessages } from '#src/community/sync/send/owed-channel-messages.ts';
import { CompleteRelays } from '#src/settings/sync/complete-relays.ts';
import { FollowSiteRelays } from '#src/settings/sync/follow-site-relays.ts';
import { InviteBundlesAhead } from '#src/discover/cards/invite-bundles-ahead.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { FrequentReactions } from './frequent-reactions.tsx';
import { ServiceList } from './service-list.tsx';

const PendingJoinRetry = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/admin/join/use-pending-join-retry.ts')).PendingJoinRetry,
);

const ScreenSharePicker = lazyPart(
  'elsewhere',
  async () => (await import('#src/calls/sharing/capture/screen-share-picker.tsx')).ScreenSharePicker,
);

const FollowedGroups = lazyPart(
  'elsewhere',
  async () => (await import('#src/groups/following/followed-groups.ts')).FollowedGroups,
);

const MeshProvider = lazyPart('elsewhere', async () => (await import('#src/apps/mesh/mesh-provider.ts')).MeshProvider);

const AndroidServices = lazyPart('elsewhere', async () => (await import('./android-services.tsx')).AndroidServices);

/** Have access to relays, read positions and the mute list. */
const SERVICES: readonly ComponentType[] = [
  DbMigrationGate, // First, because it migrates the data of older builds.
  GraphicsCardCheck,
  TabKeyPastMessages,
  FollowedGitActivity, // Follows repositories that are attached to channels.
  HistoryWalk, // Loads older messages before the user scrolls up.
  MessageTextsAhead, // Prepares message texts for the search.
  KnownNames,
  ReadStateSync,
  SettingsServices,
  FollowSiteRelays,
  CompleteRelays,
  OwedChannelMessages,
  FrequentReactions,
  WorkspaceMedia,
  FavoriteGifsSync,
  CustomEmojisSync,
  FollowDeviceCopy,
  GoneRooms,
  JoinRetry,
  GuestbookJoinRetry,
  PrivateMessages,
  RelayGroups,
  PeopleNearby,
  UnfinishedBlocks,
  BlockedAuthors,
  DissolvedCommunities,
  UnfinishedDissolutions,
  FirstMessageLinks, // Adds links to the first message of closed dialogs, if no relay had that message yet.
  LearnSignerRelays,
  KeepLocalData,
  LostSecrets,
  PaymentChecks,
  OwedCopies, // Asks media servers that were down for copies of uploaded files.
  UnsavedRecordings, // Saves recordings of calls that were interrupted by closing the page.
  InviteBundlesAhead, // Loads the invites of the communities that Discover shows first.
  DesktopUnreadBadge,
  AndroidReadMarkerDrain,
  ReadMarkerDismissal,
];
/** Also have access to push. */
const PUSH_SERVICES: readonly ComponentType[] = [
  ControlPlaneSweep, // Finds community events that the live subscription has missed.
  CommunityPresenceBeacon,
  ScreenSources, // Lets users of the desktop app choose what to share.
  PushNotifications, // Notifies while the app is closed.
  NativeNotificationService, // Does the same on Android.
  FirstQuestions,
  KeyBackupService,
  CommunityDutiesHost, // Adopts new keys, and sends them to members who lack them.
  UnfinishedBans,
  OnAndroid,
];
/** Also have access to the router. */
const ROUTER_SERVICES: readonly ComponentType[] = [NotificationPresenter, RoomsOnScreen];

export const LaterServices = () => <ServiceList services={SERVICES} />;
export const LaterPushServices = () => <ServiceList services={PUSH_SERVICES} />;
export const LaterRouterServices = () => <ServiceList services={ROUTER_SERVICES} />;

function PrivateMessages() {
  return (
    <StartedConversationsProvider>
      <DmServices />
    </StartedConversationsProvider>
  );
}

function RelayGroups() {
  return (
    HAS_GROUP_PAGES && (
      <Suspense>
        <FollowedGroups />
      </Suspense>
    )
  );
}

function PeopleNearby() {
  return (
    hasMeshRadio() && (
      <Suspense>
        <MeshProvider />
      </Suspense>
    )
  );
}

function OnAndroid() {
  return (
    isAndroid() && (
      <Suspense>
        <AndroidServices />
      </Suspense>
    )
  );
}

function ScreenSources() {
  return (
    getDesktopShell()?.onPickScreenSource && (
      <Suspense>
        <ScreenSharePicker />
      </Suspense>
    )
  );
}

function JoinRetry() {
  const viewer = useCurrentUser().user?.pubkey;
  const isJoining = usePendingJoins().length > 0;
  // Needed to report that the only pending join was given up.
  const isGivenUp = useSyncExternalStore(subscribePendingJoins, () => hasExpiredPendingJoins(viewer));
  return (
    (isJoining || isGivenUp) && (
      <Suspense>
        <PendingJoinRetry />
      </Suspense>
    )
  );
}
