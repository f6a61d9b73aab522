import { deviceSeconds, every, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { HOUR } from '#src/core/time-format.ts';
import { setPulseSnapshot } from './live-snapshot.ts';
import { publishPulseRecord, type RecordAccess } from './publish-record.ts';
import { type PulseSample, PulseSampler } from './pulse-sampler.ts';
import { rollUpDays } from './roll-up-days.ts';

export interface RecorderInput {
  readonly access: RecordAccess;
  /** The public voice channels to observe. */
  readonly rooms: readonly CommunityChannel[];
  /** Samples who is online and in voice. */
  readonly takeSample: () => Omit<PulseSample, 'at'>;
  readonly members: () => ReadonlySet<string>;
}

const TICK_MS = 5_000;
/** By then, the signals of everybody in a call have arrived. */
const SETTLE_MS = 40_000;
/** How often the page's own statistics are updated with new data. */
const SNAPSHOT_MS = 30_000;
const FLUSH_MS = 900_000;
const HIDDEN_FLUSH_MS = 120_000;
const RETRY_MS = 60_000;
const FIRST_ROLL_UP_MS = 120_000;
const ROLL_UP_MS = 21_600_000;

/** Records the community's activity until the returned function is called. */
export function startPulseRecorder({ access, takeSample, members, rooms }: RecorderInput): Release {
  const { community, user } = access;
  const session = crypto.randomUUID();
  const roomIds = rooms.map(({ idHex }) => idHex).sort();
  const sampler = new PulseSampler();
  const revs = new Map<number, number>();
  const inFlight = new Set<number>();
  const retryAtMs = new Map<number, number>();
  const startedMs = steadyMs();
  let flushedMs = startedMs;
  let shownMs = -Infinity;
  let isStopped = false;

  const publishHour = async (start: number) => {
    const { slots } = sampler.hour(start);
    const isWaiting = inFlight.has(start) || (!isStopped && steadyMs() < (retryAtMs.get(start) ?? 0));
    if (isWaiting || slots.every((slot) => slot === null)) return;
    const rev = Math.max((revs.get(start) ?? 0) + 1, deviceSeconds());
    revs.set(start, rev);
    inFlight.add(start);
    const record = { type: 'hour', session, rev, start, rooms: roomIds, slots } as const;
    // If signing fails, it is tried again later.
    const isOut = await publishPulseRecord(access, record).catch(() => false);
    if (!isOut) retryAtMs.set(start, steadyMs() + RETRY_MS);
    else if (!isStopped) sampler.markClean(start);
    inFlight.delete(start);
  };
  const flush = (withPresentHour: boolean) => {
    if (withPresentHour) flushedMs = steadyMs();
    const present = Math.floor(nowSeconds() / HOUR) * HOUR;
    for (const start of sampler.dirtyHours()) if (withPresentHour || start < present) void publishHour(start);
  };
  const tick = () => {
    const sample = takeSample();
    const isSettled = rooms.length === 0 || steadyMs() - startedMs >= SETTLE_MS;
    sampler.sample({ ...sample, at: nowSeconds(), healthy: sample.healthy && isSettled });
    if (steadyMs() - shownMs >= SNAPSHOT_MS) {
      shownMs = steadyMs();
      const hours = sampler.hours();
      setPulseSnapshot({ account: user.pubkey, community: community.idHex, session, rooms: roomIds, hours });
    }
    flush(steadyMs() - flushedMs >= FLUSH_MS);
  };

  const page = new AbortController();
  const { signal } = page;
  const leave = () => {
    sampler.pause();
    flush(true);
  };
  const hide = () => {
    if (document.hidden && steadyMs() - flushedMs >= HIDDEN_FLUSH_MS) flush(true);
  };
  document.addEventListener('visibilitychange', hide, { signal });
  window.addEventListener('pagehide', leave, { signal });
  window.addEventListener('offline', () => sampler.pause(), { signal });

  // If a relay can't be read, the next run tries again.
  const rollUp = () => void rollUpDays({ access, rooms: roomIds, members, isStopped: () => isStopped }).catch(() => {});
  const releases = [every(TICK_MS, tick), every(ROLL_UP_MS, rollUp)];
  // Jitter: clients that started together don't all roll up together.
  const firstRollUp = setTimeout(rollUp, FIRST_ROLL_UP_MS * (1 + Math.random()));
  tick();

  return () => {
    isStopped = true;
    flush(true);
    for (const release of releases) release();
    clearTimeout(firstRollUp);
    page.abort();
    setPulseSnapshot(undefined);
  };
}
