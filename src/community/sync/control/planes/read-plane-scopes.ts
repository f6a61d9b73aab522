// Several callers want the same of a relay in the same moment. What they want within it goes out as one request, and
// who comes while an answer is on its way shares it.
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { translate } from '#src/i18n/translate.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '../../history/wait-for-stream-auth.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';
import { resetJunkWraps } from './junk-wraps.ts';
import { resetPlaneFloors } from './plane-floors.ts';
import type { PlaneScope } from './plane-scope.ts';
import { resetPlaneStatus } from './plane-status.ts';
import { forgetOpenedPlaneWraps, type PlaneOutcome, readPlaneBatch } from './read-plane-batch.ts';
import { forgetGuestbookWalks } from './share-guestbook-walk.ts';

const ACTIVITY = { id: 'planeSync.communityUpdates', defaultMessage: 'community updates' };
const BATCH_DELAY_MS = 50;
const MAX_SCOPES = 16;
const NOTHING: PlaneOutcome = { fresh: [], isReached: false, isTruncated: false };

type Outcomes = Promise<ReadonlyMap<string, PlaneOutcome>>;

interface Batch {
  readonly scopes: Map<string, PlaneScope>;
  readonly outcomes: Outcomes;
}

/** By relay: those that still take more. */
const openBatches = new Map<string, Batch[]>();
/** When the last whole reading of each began. */
const wholeMs = new Map<string, number>();
/** On their way, by what is read. */
const running = new Map<string, Outcomes>();

/** Reads scopes of one relay. Each gets what this device did not have, and hears it through its callbacks too. */
export async function readPlaneScopes(
  pool: Pick<RelayPool, 'relay'>,
  relay: string,
  scopes: readonly PlaneScope[],
): Promise<Map<string, readonly OpenedRumorRow[]>> {
  registerExitReset('plane reads', resetPlaneReads);
  const reads = scopes.map(async (scope) => {
    const { maxAgeMs } = scope;
    const ageMs = steadyMs() - (wholeMs.get(scope.scope) ?? -Infinity);
    if (ageMs < (maxAgeMs ?? 0)) {
      scope.onReached?.();
      return [scope.scope, []] as const;
    }
    const sooner = maxAgeMs === undefined ? undefined : running.get(readNameOf({ scope: scope.scope }));
    const outcomes = await (sooner ?? running.get(readNameOf(scope)) ?? joinBatch(pool, relay, scope));
    const { fresh, isReached, isTruncated } = outcomes.get(scope.scope) ?? NOTHING;
    if (isReached) scope.onReached?.();
    if (isTruncated) scope.onTruncated?.();
    if (fresh.length > 0) scope.onFresh?.(fresh);
    return [scope.scope, fresh] as const;
  });
  return new Map(await Promise.all(reads));
}

function resetPlaneReads(): void {
  openBatches.clear();
  running.clear();
  wholeMs.clear();
  resetPlaneFloors();
  resetPlaneStatus();
  resetJunkWraps();
  forgetOpenedPlaneWraps();
  forgetGuestbookWalks();
}

/** Whoever reads this to the end next asks again: a relay that is back may have missed the question. */
export const giveUpWholeRead = (scope: string): void => void running.delete(readNameOf({ scope, exhaustive: true }));

/** Whoever waits does not join those who can. */
const readNameOf = ({ exhaustive, maxAgeMs, scope }: Pick<PlaneScope, 'exhaustive' | 'maxAgeMs' | 'scope'>): string =>
  exhaustive ? `${scope}|exhaustive` : maxAgeMs === undefined ? scope : `${scope}|later`;

function joinBatch(pool: Pick<RelayPool, 'relay'>, relay: string, scope: PlaneScope): Outcomes {
  // Relays may show a stream only to those who have logged in with its key.
  registerStreamAuthKeys(scope.groups, [relay]);
  const open = openBatches.get(relay) ?? [];
  const last = open.at(-1);
  const roomy = last && last.scopes.size < MAX_SCOPES ? last : undefined;
  const batch = open.find(({ scopes }) => scopes.has(scope.scope)) ?? roomy ?? openBatch(pool, relay);
  const known = batch.scopes.get(scope.scope);
  batch.scopes.set(scope.scope, known?.exhaustive || (known && scope.maxAgeMs !== undefined) ? known : scope);
  return batch.outcomes;
}

function openBatch(pool: Pick<RelayPool, 'relay'>, relay: string): Batch {
  const scopes = new Map<string, PlaneScope>();
  const read = async () => {
    await sleep(BATCH_DELAY_MS);
    const isAwaited = [...scopes.values()].some(({ maxAgeMs }) => maxAgeMs === undefined);
    const activity = isAwaited ? beginSyncActivity(translate(ACTIVITY)) : undefined;
    try {
      await waitForStreamAuth(relay, () => [...scopes.values()].flatMap(({ groups }) => groups));
      openBatches.set(
        relay,
        (openBatches.get(relay) ?? []).filter((open) => open !== batch),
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
  openBatches.set(relay, [...(openBatches.get(relay) ?? []), batch]);
  return batch;
}
