// What runs while an account is signed in, in the order in which it starts. A new service gets a line in the list whose
// surroundings it needs. Most draw nothing; each ends when its component goes.
import { useEffect, type ComponentType } from 'react';
import { refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import { every } from '#src/core/clock.ts';
import { OutboxRetry } from '#src/core/publish/use-outbox-retry.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { usePendingGuestbookJoinRetry } from '#src/community/admin/guestbook/use-pending-guestbook-join-retry.ts';
import { usePendingJoinRetry } from '#src/community/admin/join/use-pending-join-retry.ts';
import { useStreamAuth } from '#src/community/admin/stream-auth/use-stream-auth.ts';
import { ControlPlaneSweep } from '#src/community/sync/control/control-plane-sweep.tsx';
import { startChannelSync } from '#src/community/sync/history/channel-sync-topics.ts';
import { HistoryWalk } from '#src/community/sync/history/history-walk.tsx';
import { usePendingChannelSendRecovery } from '#src/community/sync/send/use-pending-channel-send-recovery.ts';
import { startCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { OptionalPart } from '#src/shell/ui/optional-part.tsx';

/** With relays, read positions and the mute list. */
const SERVICES: readonly ComponentType[] = [
  CommunitySync,
  WireSync,
  CommunityWireSync,
  HistoryWalk,
  OutboxRetry,
  StreamAuth,
  JoinRetry,
];
/** With push as well. */
const PUSH_SERVICES: readonly ComponentType[] = [ControlPlaneSweep];
/** With the address and the way to change it. */
const ROUTER_SERVICES: readonly ComponentType[] = [BlocklistRefresh, ChannelSendRecovery];

export const SignedInServices = () => <ServiceList services={SERVICES} />;
export const SignedInPushServices = () => <ServiceList services={PUSH_SERVICES} />;
export const SignedInRouterServices = () => <ServiceList services={ROUTER_SERVICES} />;

function StreamAuth() {
  useStreamAuth();
  return null;
}

function JoinRetry() {
  usePendingJoinRetry();
  usePendingGuestbookJoinRetry();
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

/** These stay until the page is left: a logout clears them when nobody is signed in any more. */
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

/** A service that fails stops alone. */
function ServiceList({ services }: { readonly services: readonly ComponentType[] }) {
  return services.map((Service, at) => (
    <OptionalPart key={at}>
      <Service />
    </OptionalPart>
  ));
}
