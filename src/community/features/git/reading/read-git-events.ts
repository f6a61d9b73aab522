import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import {
  GIT_CI_KINDS,
  GIT_COMMENT_KIND,
  GIT_REPOSITORY_KIND,
  GIT_ROOT_KINDS,
  GIT_STATUS_KINDS,
} from '#src/core/nostr/git-kinds.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';

export interface GitEvents {
  readonly events: readonly Rumor[];
  /** Whether there may be older tickets. */
  readonly isCut: boolean;
}

interface GitReading {
  readonly addresses: readonly RepositoryAddress[];
  readonly maxTickets: number;
  /** Whether to include CI runs. */
  readonly withRuns?: boolean;
}

const MAX_ANSWERS = 8_000;
const MAX_RUNS = 4_000;
/**
 * Tolerance for differing clocks. Events dated further ahead would stay at the end of the timeline, and new, for years.
 */
const MAX_AHEAD_SECS = 60;

/** The newest tickets of these repositories that this device has stored, with their comments and status changes. */
export async function readGitEvents(
  store: EventStore,
  { addresses, maxTickets, withRuns = false }: GitReading,
  signal?: AbortSignal,
): Promise<GitEvents> {
  const coordinates = addresses.map(({ coordinate }) => coordinate);
  const until = nowSeconds() + MAX_AHEAD_SECS;
  const query = (...filters: NostrFilter[]) => store.query(filters, signal ? { signal } : {});
  const [tickets, runs, ...announcements] = await Promise.all([
    query({ kinds: GIT_ROOT_KINDS, '#a': coordinates, until, limit: maxTickets }),
    withRuns ? query({ kinds: GIT_CI_KINDS, '#a': coordinates, until, limit: MAX_RUNS }) : [],
    ...addresses.map(({ identifier, owner }) =>
      query({ kinds: [GIT_REPOSITORY_KIND], authors: [owner], '#d': [identifier], limit: 1 }),
    ),
  ]);
  const ids = tickets.map(({ id }) => id);
  const answers =
    ids.length > 0
      ? await query(
          { kinds: [GIT_COMMENT_KIND], '#E': ids, until, limit: MAX_ANSWERS },
          { kinds: GIT_STATUS_KINDS, '#e': ids, until, limit: MAX_ANSWERS },
        )
      : [];
  const written = [...ids, ...answers.map(({ id }) => id)];
  const deletions =
    written.length > 0 ? await query({ kinds: [DELETION_KIND], '#e': written, limit: MAX_ANSWERS }) : [];
  return {
    events: [...tickets, ...runs, ...announcements.flat(), ...answers, ...deletions],
    isCut: tickets.length >= maxTickets,
  };
}
