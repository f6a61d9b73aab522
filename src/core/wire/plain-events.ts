// Events that anybody can read, and that are kept as they come.
import { BoundedSet } from '../bounded-set.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { EventStore } from '../contracts/store.ts';
import { DM_SCOPE, groupScope } from '../names/wire-scopes.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { GIT_KINDS } from '../nostr/git-kinds.ts';

const DM_KIND = 4;

/** What is stored, or just being stored. */
const seen = new BoundedSet<string>(20_000);

/** What a plain event changes for those who know nothing more of it. */
export function wireTopicOf({ kind, tags }: Pick<NostrEvent, 'kind' | 'tags'>): string | undefined {
  const group = tags.find(([name, id]) => name === 'h' && id)?.[1];
  if (group) return groupScope(group);
  return kind === DM_KIND ? DM_SCOPE : undefined;
}

/** Whether somebody must have asked for the event's subject, or it means nothing to this device. */
export const isStrayGitEvent = (event: NostrEvent): boolean => GIT_KINDS.has(event.kind) && !wireTopicOf(event);

/** Stores what has not come before. What several relays send is stored once, what belongs to one relay once for each. */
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
