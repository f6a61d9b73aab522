// Anyone who can write in a channel can post a thousand events about one message. These queries keep such events from
// crowding out relevant ones.
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { DELETION_KIND, CALENDAR_RSVP_KIND, POLL_RESPONSE_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';

const PAGE = 1000;
const MAX_PAGES = 20;
/** If a person repeats an event about a message, the last few are sufficient. */
const MAX_REPEATED = 4;
/** For these kinds, the last event about a message, or the last with the same emoji, replaces the previous ones. */
const REPLACING_KINDS = [REACTION_KIND, POLL_RESPONSE_KIND, CALENDAR_RSVP_KIND];

type Counts = (event: Rumor) => boolean;

/**
 * The newest relevant events, regardless of how many others are in between. `read` must return the newest first.
 * `counts` is called once per event.
 */
export async function queryCounted(
  read: (part: Pick<NostrFilter, 'limit' | 'since' | 'until'>) => Promise<readonly Rumor[]>,
  counts: Counts,
  { limit = Infinity, until }: { readonly limit?: number; readonly until?: number } = {},
): Promise<Rumor[]> {
  const seen = new Set<string>();
  const counted: Rumor[] = [];
  const take = (events: readonly Rumor[]) => {
    for (const event of events) {
      if (seen.has(event.id)) continue;
      seen.add(event.id);
      if (counts(event)) counted.push(event);
    }
  };
  let upTo = until;
  for (let page = 0; page < MAX_PAGES && counted.length < limit; page++) {
    const events = await read({ limit: PAGE, ...(upTo !== undefined && { until: upTo }) });
    take(events);
    const [newest, oldest] = [events[0]?.created_at, events.at(-1)?.created_at];
    if (oldest === undefined || events.length < PAGE) break;
    // A full page with the same timestamp has to be read completely.
    if (newest === oldest) take(await read({ since: oldest, until: oldest, limit: PAGE * MAX_PAGES }));
    upTo = newest === oldest ? oldest - 1 : oldest;
  }
  return counted.slice(0, limit);
}

/**
 * Returns a test for events that can change these messages or be counted at them. Each vote and reaction counts once,
 * and each person has at most `share` events. Permissions to delete are checked later.
 */
export function countsAbout(messages: readonly Pick<Rumor, 'id' | 'pubkey'>[], share: number): Counts {
  const authors = new Map(messages.map(({ id, pubkey }) => [id, pubkey]));
  const isAmongLast = atMost(MAX_REPEATED);
  const isFirst = atMost(1);
  const isInShare = atMost(share);
  return (event) => {
    const { content, id, kind, pubkey, tags } = event;
    const target = firstETagId(event) ?? '';
    if (kind === CHANNEL_EDIT_KIND) return authors.get(target) === pubkey && isAmongLast(`edit ${target}`);
    if (kind === DELETION_KIND) {
      const named = tags.flatMap(([name, value]) => (name === 'e' && value && authors.has(value) ? [value] : []));
      return named.filter((one) => isAmongLast(`${pubkey} ${one}`)).length > 0;
    }
    const word = kind === REACTION_KIND ? content : '';
    const name = REPLACING_KINDS.includes(kind) ? `${pubkey} ${kind} ${target} ${word}` : id;
    return isFirst(name) && isInShare(pubkey);
  };
}

function atMost(most: number): (name: string) => boolean {
  const counts = new Map<string, number>();
  return (name) => {
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return count <= most;
  };
}
