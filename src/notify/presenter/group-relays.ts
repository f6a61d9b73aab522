import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { GroupRef } from '#src/accounts/lists/groups/group-list.ts';

/** The relay of each group. A group that is on two relays is left out, because it could be either. */
export function groupRelays(groups: readonly GroupRef[]): ReadonlyMap<string, RelayUrl> {
  const relays = new Map<string, Set<RelayUrl>>();
  for (const { id, relay } of groups) {
    const url = normalizeRelayUrl(relay);
    if (url) relays.set(id, (relays.get(id) ?? new Set()).add(url));
  }
  return new Map([...relays].flatMap(([id, [first, other]]) => (first && !other ? [[id, first] as const] : [])));
}
