// Handles the group messages of the live subscription.
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { keepPlainEvents, wireTopicOf } from '#src/core/wire/plain-events.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { groupCandidate, mayNotify } from './group-candidates.ts';

interface Following {
  readonly self: Pubkey;
  readonly eventStore: Promise<EventStore>;
  /** Any relay can send events that look like messages of a group. */
  readonly isFollowed: (relay: RelayUrl, groupId: string) => boolean;
}

/** Stores the messages, and notifies open groups and the presenter of notifications. */
export const watchGroupMessages = ({ eventStore, isFollowed, self }: Following): Release =>
  registerWireHandler('plain events', {
    accepts: mayNotify,
    async take(events, { relay }) {
      const { fresh, incomplete } = await keepPlainEvents(eventStore, events, relay);
      const candidates = fresh.flatMap((event) =>
        relay && isFollowed(relay, tagValue(event.tags, 'h') ?? '') ? (groupCandidate(event, relay, self) ?? []) : [],
      );
      return { scopes: fresh.flatMap((event) => wireTopicOf(event) ?? []), candidates, incomplete };
    },
  });
