// Public events, which are stored as they arrive.
import { BoundedSet } from '../bounded-set.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { EventStore } from '../contracts/store.ts';
import { groupScope, LEGACY_DM_SCOPE } from '../names/wire-scopes.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { GIT_KINDS } from '../nostr/git-kinds.ts';

const DM_KIND = 4;

/** Events that are stored or being stored. */
const seen = new BoundedSet<string>(20_000);

/** The scope that a plain event changes, if no feature knows more about it. */
export function wireTopicOf({ kind, tags }: Pick<NostrEvent, 'kind' | 'tags'>): string | undefined {
  const group = tags.find(([name, id]) => name === 'h' && id)?.[1];
  if (group) return groupScope(group);
  return kind === DM_KIND ? LEGACY_DM_SCOPE : undefined;
}

/** Git events that name no group. They only matter if something on this device has requested them. */
export const isStrayGitEvent = (event: NostrEvent): boolean => GIT_KINDS.has(event.kind) && !wireTopicOf(event);

/**
 * Stores new events only. An event sent by several relays is stored once, an event that belongs to one relay once per
 * relay.
 */
export async function keepPlainEvents(
  eventStore: Promise<EventStore>,
  events: readonly NostrEvent[],
  relay?: RelayUrl,
): Promise<{ readonly fresh: readonly NostrEvent[]; readonly incomplete: boolean }> {
  const store = await eventStore;
  const fresh = events.filter((event) => seen.addNew(seenKey(event, relay)));
  const stored = await Promise.allSettled(fresh.map(async (event) => store.event(event, { relay })));
  const failed = fresh.filter((_, index) => stored[index]?.status === 'rejected');
  for (const event of failed) seen.delete(seenKey(event, relay));
  return { fresh, incomplete: failed.length > 0 };
}

export const resetPlainEvents = (): void => seen.clear();

const seenKey = (event: NostrEvent, relay = ''): string =>
  isRelayScopedEvent(event) ? `${event.id}|${relay}` : event.id;
