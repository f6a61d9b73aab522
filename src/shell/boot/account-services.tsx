// What runs while an account is signed in, in the order in which it starts. A new service gets a line in the list whose
// surroundings it needs. Most draw nothing; each ends when its component goes.
import { useEffect, type ComponentType } from 'react';
import { refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import { every } from '#src/core/clock.ts';
import { OutboxRetry } from '#src/core/publish/use-outbox-retry.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { CommunityWireSync } from '#src/community/sync/wire/community-wire-sync.tsx';
import { OptionalPart } from '#src/shell/ui/optional-part.tsx';

/** With relays, read positions and the mute list. */
const SERVICES: readonly ComponentType[] = [WireSync, CommunityWireSync, OutboxRetry];
/** With push as well. */
const PUSH_SERVICES: readonly ComponentType[] = [];
/** With the address and the way to change it. */
const ROUTER_SERVICES: readonly ComponentType[] = [BlocklistRefresh];

export const SignedInServices = () => <ServiceList services={SERVICES} />;
export const SignedInPushServices = () => <ServiceList services={PUSH_SERVICES} />;
export const SignedInRouterServices = () => <ServiceList services={ROUTER_SERVICES} />;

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

/** A service that fails stops alone. */
function ServiceList({ services }: { readonly services: readonly ComponentType[] }) {
  return services.map((Service, at) => (
    <OptionalPart key={at}>
      <Service />
    </OptionalPart>
  ));
}
