// Several callers often request the same from a relay at the same time. What they request within a moment is sent as
// one request, and later callers share an answer that is still on its way.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { areAnswersRefuted } from '#src/core/relay/relay-logins.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { translate } from '#src/i18n/translate.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '../../history/wait-for-stream-auth.ts';
import { keyCheckOf, showAfterKeyCheck, showFirstEntries } from '../../wire/check-keys.ts';
import { asStoredRumor } from '../../store/community-store.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';
import { controlArrivals } from './arriving-control.ts';
import { resetJunkWraps } from './junk-wraps.ts';
import type { PlaneScope } from './plane-scope.ts';
import { resetPlaneStatus } from './plane-status.ts';
import { forgetOpenedPlaneWraps, type PlaneOutcome, readPlaneBatch } from './read-plane-batch.ts';
import { forgetGuestbookWalks } from './share-guestbook-walk.ts';

const ACTIVITY = { id: 'planeSync.communityUpdates', defaultMessage: 'community updates' };
const BATCH_DELAY_MS = 50;
/** Each is a filter of its own, and many relays refuse requests with more. */
const MAX_SCOPES = 10;
const NOTHING: PlaneOutcome = { fresh: [], isReached: false, isTruncated: false };

type Outcomes = Promise<ReadonlyMap<string, PlaneOutcome>>;

interface Batch {
  readonly scopes: Map<string, PlaneScope>;
  readonly outcomes: Outcomes;
}

/** By `laneOf`, the batches that still accept scopes. */
const openBatches = new Map<string, Batch[]>();
/** When the last complete read of each scope began. */
const wholeMs = new Map<string, number>();
/** Reads in progress, by `readNameOf`. */
const running = new Map<string, Outcomes>();

/**
 * Reads scopes from one relay. Returns, for each, the rows that are new to this device. Its callbacks receive them too.
 */
export async function readPlaneScopes(
  pool: Pick<RelayPool, 'relay'>,
  relay: string,
  scopes: readonly PlaneScope[],
): Promise<Map<string, readonly OpenedRumorRow[]>> {
  registerExitReset('plane reads', resetPlaneReads);
  const read = async (scope: PlaneScope): Promise<readonly OpenedRumorRow[]> => {
    const { maxAgeMs } = scope;
    const readMs = wholeMs.get(scope.scope) ?? -Infinity;
    if (steadyMs() - readMs < (maxAgeMs ?? 0) && !areAnswersRefuted(relay, readMs)) {
      scope.onReached?.();
      return [];
    }
    const sooner = maxAgeMs === undefined ? undefined : running.get(readNameOf({ scope: scope.scope }));
    let isInformed = false;
    const release = controlArrivals.subscribe(scope.scope, (rumors) => {
      isInformed = true;
      showFirstEntries(scope.communityIdHex, () => scope.onFresh?.(rumors));
    });
    const outcomes = await (sooner ?? running.get(readNameOf(scope)) ?? joinBatch(pool, relay, scope));
    release();
    const { fresh, isReached, isTruncated } = outcomes.get(scope.scope) ?? NOTHING;
    if (isReached) scope.onReached?.();
    if (isTruncated) scope.onTruncated?.();
    const show = () => scope.onFresh?.(fresh.map(asStoredRumor));
    if (fresh.length > 0 && !isInformed) {
      if (scope.plane === 'control') showAfterKeyCheck(scope.communityIdHex, show);
      else show();
    }
    return fresh;
  };
  const reads = scopes.map(async (scope) => {
    const isChecking = scope.areKeysCurrent !== undefined && keyCheckOf(scope.communityIdHex) !== undefined;
    if ((await scope.areKeysCurrent?.()) === false) return [scope.scope, []] as const;
    // After that wait, it is urgent.
    return [scope.scope, await read(isChecking ? { ...scope, maxAgeMs: undefined } : scope)] as const;
  });
  return new Map(await Promise.all(reads));
}

function resetPlaneReads(): void {
  openBatches.clear();
  running.clear();
  wholeMs.clear();
  resetPlaneStatus();
  resetJunkWraps();
  forgetOpenedPlaneWraps();
  forgetGuestbookWalks();
}

/** Makes the next complete read send a new request: a relay that is back online may have missed the last one. */
export const giveUpWholeRead = (scope: string): void => void running.delete(readNameOf({ scope, exhaustive: true }));

/** Urgent reads don't join those that can wait. */
const readNameOf = ({ exhaustive, maxAgeMs, scope }: Pick<PlaneScope, 'exhaustive' | 'maxAgeMs' | 'scope'>): string =>
  exhaustive ? `${scope}|exhaustive` : maxAgeMs === undefined ? scope : `${scope}|later`;

/**
 * App data has batches of its own: it is only stored once it is known whether the community has new keys, and control
 * entries are needed to find that out.
 */
const laneOf = (relay: string, { plane }: PlaneScope): string => (plane === 'appData' ? `${relay} ${plane}` : relay);

function joinBatch(pool: Pick<RelayPool, 'relay'>, relay: string, scope: PlaneScope): Outcomes {
  // Relays may show a stream only to clients that have authenticated with its key.
  registerStreamAuthKeys(scope.groups, [relay]);
  const lane = laneOf(relay, scope);
  const open = openBatches.get(lane) ?? [];
  const last = open.at(-1);
  const roomy = last && last.scopes.size < MAX_SCOPES ? last : undefined;
  const batch = open.find(({ scopes }) => scopes.has(scope.scope)) ?? roomy ?? openBatch(pool, relay, lane);
  const known = batch.scopes.get(scope.scope);
  batch.scopes.set(scope.scope, known?.exhaustive || (known && scope.maxAgeMs !== undefined) ? known : scope);
  return batch.outcomes;
}

function openBatch(pool: Pick<RelayPool, 'relay'>, relay: string, lane: string): Batch {
  const scopes = new Map<string, PlaneScope>();
  const read = async () => {
    await sleep(BATCH_DELAY_MS);
    const isAwaited = [...scopes.values()].some(({ maxAgeMs }) => maxAgeMs === undefined);
    const activity = isAwaited ? beginSyncActivity(translate(ACTIVITY)) : undefined;
    try {
      await waitForStreamAuth(relay, () => [...scopes.values()].flatMap(({ groups }) => groups));
      openBatches.set(
        lane,
        (openBatches.get(lane) ?? []).filter((open) => open !== batch),
      );
      for (const scope of scopes.values()) running.set(readNameOf(scope), batch.outcomes);
      const startMs = steadyMs();
      const outcomes = await readPlaneBatch(pool, relay, [...scopes.values()], () => {
        for (const { exhaustive, scope } of scopes.values()) {
          if (!exhaustive) running.set(readNameOf({ scope }), batch.outcomes);
        }
      });
      for (const [scope, { isReached, isTruncated }] of outcomes) {
        if (isReached && !isTruncated) wholeMs.set(scope, startMs);
      }
      return outcomes;
    } finally {
      for (const [name, outcomes] of running) if (outcomes === batch.outcomes) running.delete(name);
      activity?.end();
    }
  };
  const batch: Batch = { scopes, outcomes: read() };
  openBatches.set(lane, [...(openBatches.get(lane) ?? []), batch]);
  return batch;
}
