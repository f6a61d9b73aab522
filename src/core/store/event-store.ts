// Where screens and services store and read ordinary events. It finds each event's tenant and rejects events that must
// not be stored.
import { isUserBlocked } from '../blocklist/blocklist.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrEvent, NostrFilter, Rumor } from '../contracts/events.ts';
import type { EventStore, RumorStore, SarvikDB } from '../contracts/store.ts';
import { isEphemeralKind } from '../nostr/kinds.ts';
import { toRumor } from './event-layout.ts';
import { getLocalDb } from './local-db.ts';
import { mergeAuthorLookups } from './merge-author-lookups.ts';
import { nip29TenantId, STORE_TENANTS } from './tenants.ts';

type Options = { relay?: string; signal?: AbortSignal };

let eventStore: Promise<EventStore> | undefined;

/** The app's only event store. */
export const getEventStore = (): Promise<EventStore> => (eventStore ??= Promise.resolve(createEventStore(getLocalDb)));

/** `getDb` is called each time, because wiping the device replaces the database. */
export function createEventStore(getDb: () => SarvikDB): EventStore {
  const main = () => getDb().tenant(STORE_TENANTS.main);
  const lookUpByAuthor = mergeAuthorLookups((filters) => main().query(filters));

  /** `undefined` for an invalid relay address. */
  const storeOf = (relay: string | undefined): RumorStore | undefined => {
    if (relay === undefined) return main();
    const url = normalizeRelayUrl(relay);
    return url && getDb().tenant(nip29TenantId(url, getActivePubkey()));
  };

  return {
    tenant: (id) => getDb().tenant(id),

    async event(event: NostrEvent | Rumor, { relay }: Options = {}) {
      if (isEphemeralKind(event.kind) || isUserBlocked(event.pubkey)) return;
      // A group's events are only meaningful together with their relay.
      const store = isRelayScopedEvent(event) ? relay && storeOf(relay) : main();
      if (store) await store.event(toRumor(event));
    },

    async query(filters: readonly NostrFilter[], { relay, signal }: Options = {}) {
      const merged = relay === undefined ? lookUpByAuthor(filters, signal) : undefined;
      return merged ?? storeOf(relay)?.query(filters, { signal }) ?? [];
    },

    async count(filters: readonly NostrFilter[], { relay, signal }: Options = {}) {
      return storeOf(relay)?.count(filters, { signal }) ?? { count: 0, approximate: false };
    },

    async remove(filters: readonly NostrFilter[], { relay, signal }: Options = {}) {
      await storeOf(relay)?.remove(filters, { signal });
    },
  };
}

/** Events of relay groups (NIP-29): their metadata and membership, and all events that name a group. */
export const isRelayScopedEvent = ({ kind, tags }: Pick<Rumor, 'kind' | 'tags'>): boolean =>
  kind === 13_534 || (kind >= 39_000 && kind <= 39_005) || tags.some(([name, group]) => name === 'h' && !!group);
