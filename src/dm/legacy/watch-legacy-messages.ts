// Old-style messages as they arrive. The live subscription asks for those of known people only.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { DM_SCOPE, dmThreadScope } from '#src/core/names/wire-scopes.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { keepPlainEvents } from '#src/core/wire/plain-events.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { dmPeerOf, LEGACY_MESSAGE_KIND } from './legacy-messages.ts';

/** Keeps them, and tells those who show conversations and those who notify. */
export const watchLegacyMessages = (self: Pubkey, eventStore: Promise<EventStore>): Release =>
  registerWireHandler('plain events', {
    accepts: ({ kind }) => kind === LEGACY_MESSAGE_KIND,
    async take(events, { relay }) {
      const { fresh, incomplete } = await keepPlainEvents(eventStore, events, relay);
      const peers = new Set(fresh.flatMap((event) => dmPeerOf(event, self) ?? []));
      const scopes = peers.size > 0 ? [DM_SCOPE, ...Array.from(peers, dmThreadScope)] : [];
      return { scopes, candidates: fresh.flatMap((event) => candidateOf(event, self) ?? []), incomplete };
    },
  });

/** Nobody has decrypted it yet, so it says only who has written. */
function candidateOf({ created_at, id, kind, pubkey, tags }: NostrEvent, self: Pubkey): NotifyCandidate | undefined {
  const isIncoming = pubkey !== self && tags.some(([name, value]) => name === 'p' && value === self);
  if (!isIncoming) return undefined;
  return {
    plane: 'dm',
    author: pubkey,
    createdAt: created_at,
    mention: true,
    kind,
    eventId: id,
    roomKey: dmReadKey(pubkey),
    readKey: dmReadKey(pubkey),
    path: buildRoutePath({ kind: 'dm', peer: pubkey, messageId: id }),
    peer: pubkey,
  };
}
