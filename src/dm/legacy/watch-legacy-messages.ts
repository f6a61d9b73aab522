// Handles old-style messages as they arrive. The live subscription only requests those of known people.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { dmThreadScope, LEGACY_DM_SCOPE } from '#src/core/names/wire-scopes.ts';
import { keepPlainEvents } from '#src/core/wire/plain-events.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { legacyCandidate } from './legacy-candidate.ts';
import { dmPeerOf, LEGACY_MESSAGE_KIND } from './legacy-messages.ts';

/** Stores the messages and notifies the open conversations and the presenter of notifications. */
export const watchLegacyMessages = (self: Pubkey, eventStore: Promise<EventStore>): Release =>
  registerWireHandler('plain events', {
    accepts: ({ kind }) => kind === LEGACY_MESSAGE_KIND,
    async take(events, { relay }) {
      const { fresh, incomplete } = await keepPlainEvents(eventStore, events, relay);
      const peers = new Set(fresh.flatMap((event) => dmPeerOf(event, self) ?? []));
      const scopes = peers.size > 0 ? [LEGACY_DM_SCOPE, ...Array.from(peers, dmThreadScope)] : [];
      return { scopes, candidates: fresh.flatMap((event) => legacyCandidate(event, self) ?? []), incomplete };
    },
  });
