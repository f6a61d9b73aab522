import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { DAY, HOUR } from '#src/core/time-format.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { usePulseLiveSnapshot } from '../records/live-snapshot.ts';
import {
  mergeFreshRecords,
  mergePulseRecords,
  type PulseHours,
  type PulseRecordEntry,
} from '../records/merge-records.ts';
import { HOUR_LIFETIME_SECS, type PulseRecordType } from '../records/pulse-record.ts';
import { readPulseRecords, readStoredPulseRecords, type RecordSpan } from '../records/read-records.ts';
import { hourOf } from './periods.ts';

export interface PulseHistory {
  readonly hours: PulseHours;
  /** Whether there is nothing to show yet. */
  readonly isLoading: boolean;
  /** Whether no relay could be read. */
  readonly isOffline: boolean;
  readonly retry: () => void;
}

const RELOAD_MS = 900_000;
const NOTHING: readonly PulseRecordEntry[] = [];

/** The members' records since `start`, in Unix seconds. Stored records are available immediately. */
export function usePulseHistory(
  community: Community | undefined,
  members: readonly string[],
  rooms: readonly string[],
  start: number,
  now: number,
): PulseHistory {
  const { nostr: pool } = useNostr();
  const store = useEventStore();
  const me = useCurrentUser().user?.pubkey;
  // Rounded to days. Otherwise the query would start empty every hour.
  const from = start - (start % DAY);
  const to = hourOf(now) + HOUR;
  const key = [me ?? '', community?.idHex ?? '', String(community?.rootEpoch), community?.heldRoots.length, from];
  const options = {
    ...NO_RETRY_QUERY_OPTIONS,
    enabled: community !== undefined && me !== undefined,
    structuralSharing: false,
  };
  const stored = useQuery({
    ...options,
    queryKey: ['pulse-records', ...key],
    queryFn: async ({ signal }) => {
      const read = (type: PulseRecordType) =>
        community ? readStoredPulseRecords({ community, store }, type, spanOf(type, from, to, signal)) : NOTHING;
      return (await Promise.all([read('hour'), read('day')])).flat();
    },
  });
  const relays = useQuery({
    ...options,
    queryKey: ['pulse-relays', ...key],
    queryFn: async ({ signal }) => {
      if (!community) return { records: NOTHING, isOffline: false };
      const read = (type: PulseRecordType) =>
        readPulseRecords({ community, pool, store }, type, spanOf(type, from, to, signal));
      const both = await Promise.all([read('hour'), read('day')]);
      const failures = both.reduce((sum, each) => sum + each.failures, 0);
      const isOffline = community.relays.length > 0 && failures === 2 * community.relays.length;
      return { records: both.flatMap(({ records }) => records), isOffline };
    },
    staleTime: RELOAD_MS,
    refetchInterval: RELOAD_MS,
  });
  const live = usePulseLiveSnapshot(me, community?.idHex);
  const isInTime = ({ record }: PulseRecordEntry) =>
    record.start < to && record.start + (record.type === 'hour' ? HOUR : DAY) > from;
  const entries = (relays.data?.records ?? stored.data ?? NOTHING).filter(isInTime);
  const fresh = entriesOf(live).filter(isInTime);
  const people = new Set(members);
  const counted = new Set(rooms);
  const merged = mergePulseRecords(entries, people, counted);
  return {
    hours: fresh.length > 0 ? mergeFreshRecords(merged, entries, fresh, people, counted) : merged,
    isLoading: relays.isPending && !stored.data?.length,
    isOffline: relays.data?.isOffline === true,
    retry: () => void relays.refetch(),
  };
}

/** Records are published after the time they describe, those of days up to three days later. */
const spanOf = (type: PulseRecordType, from: number, to: number, signal: AbortSignal): RecordSpan =>
  type === 'hour'
    ? { since: Math.max(from, to - HOUR_LIFETIME_SECS), until: to + 2 * HOUR, signal }
    : { since: from, until: to + 3 * DAY, signal };

/** Unpublished records of this page. They replace what it has published about the same hours. */
const entriesOf = (live: ReturnType<typeof usePulseLiveSnapshot>): PulseRecordEntry[] =>
  (live?.hours ?? []).map(({ slots, start }) => ({
    author: live!.account,
    record: {
      type: 'hour',
      session: live!.session,
      rooms: live!.rooms,
      rev: Number.MAX_SAFE_INTEGER,
      start,
      slots,
    },
  }));
