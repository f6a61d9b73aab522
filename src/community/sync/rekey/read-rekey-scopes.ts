// Where new keys are announced. What is found stays on the device, so each announcement is read and opened once.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { type RekeyChunk, parseRekeyRumor } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, Epoch, Hex64, OpenedRumorRow, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { mergeByRumorId } from '../control/planes/merge-by-rumor-id.ts';
import { sortWraps } from '../control/planes/open-wraps.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { OVERLAP_SECS } from '../history/scope-cursor.ts';
import { loadScopeCursor, updateScopeCursor } from '../history/scope-cursor-store.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { loadRekeyRumorsFor } from '../store/rekey-rumors.ts';
import { filterUnseenPlaneWraps, markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { REKEY_PAGE, REKEY_TIMEOUT_MS, type RekeyPages, readRekeyPagesWhole } from './read-rekey-pages.ts';

type Pool = Pick<RelayPool, 'relay'>;

export interface RekeyScope {
  /** Names how far a relay has been read; absent to read everything. */
  readonly cursorAt?: (relay: RelayUrl) => string;
  readonly keys: readonly StreamKey[];
}

export interface RekeyReading {
  /** What this device did not have; the rest it has stored. */
  readonly rows: readonly OpenedRumorRow[];
  /** How many relays have given all they have. */
  readonly wholeRelays: number;
}

/** Reads all relays of a community at once; what one of them lacks another may have. */
export async function readRekeyScopes(
  pool: Pool,
  community: Pick<Community, 'idHex' | 'relays'>,
  scopes: readonly RekeyScope[],
  signal?: AbortSignal,
): Promise<RekeyReading> {
  const readings = await Promise.allSettled(
    community.relays.map((relay) => readRelay(pool, relay, community, scopes, signal)),
  );
  const answers = readings.flatMap((reading) => (reading.status === 'fulfilled' ? reading.value : []));
  return {
    rows: mergeByRumorId(...answers.map(({ rows }) => rows)),
    wholeRelays: answers.filter(({ isWhole }) => isWhole).length,
  };
}

async function readRelay(
  pool: Pool,
  relay: RelayUrl,
  { idHex }: Pick<Community, 'idHex'>,
  scopes: readonly RekeyScope[],
  signal: AbortSignal | undefined,
) {
  const keys = scopes.flatMap((scope) => scope.keys);
  registerStreamAuthKeys(keys, [relay]);
  await waitForStreamAuth(relay, () => keys);
  const client = pool.relay(relay);
  const filters = await Promise.all(scopes.map((scope) => firstPageFilter(scope, relay)));
  const firstPages = await client.queryStrict(filters, { signal, timeoutMs: REKEY_TIMEOUT_MS });
  const pages = await Promise.all(
    filters.map(async (filter) => {
      const own = firstPages.filter(({ pubkey }) => filter.authors?.includes(pubkey));
      return readRekeyPagesWhole(client, filter, own, signal);
    }),
  );
  const wraps = pages.flatMap(({ events }) => events);
  // Other relays send the same ones side by side. One after the other, each is opened once.
  const { isStored, rows } = await runSerialByKey(`rekey of ${idHex}`, () => takeRekeyWraps(idHex, wraps, keys));
  if (isStored) {
    await Promise.all(scopes.map((scope, index) => raiseCursor(scope, relay, pages[index]!)));
  }
  return { rows, isWhole: pages.every(({ complete }) => complete) };
}

/** Opens and stores what this device has not seen yet. */
async function takeRekeyWraps(idHex: CommunityId, wraps: readonly NostrEvent[], keys: readonly StreamKey[]) {
  const { junk, rows } = await sortWraps(await filterUnseenPlaneWraps(wraps), keys);
  const isStored = await ingestPlaneRumors(idHex, rows, 'rekey');
  if (isStored) markPlaneWrapsSeen([...junk, ...rows.map(({ wrapId }) => wrapId)]);
  return { isStored, rows };
}

async function firstPageFilter({ cursorAt, keys }: RekeyScope, relay: RelayUrl): Promise<NostrFilter> {
  const { newest = 0 } = (cursorAt && (await loadScopeCursor(cursorAt(relay)))) ?? {};
  const since = Math.max(0, Math.min(newest, nowSeconds()) - OVERLAP_SECS);
  return {
    kinds: [STREAM_WRAP_KIND],
    authors: keys.map(({ pk }) => pk),
    limit: REKEY_PAGE,
    ...(newest > 0 && { since }),
  };
}

async function raiseCursor({ cursorAt }: RekeyScope, relay: RelayUrl, { complete, events }: RekeyPages): Promise<void> {
  if (!cursorAt || !complete || events.length === 0) return;
  const newest = events.reduce((latest, { created_at }) => Math.max(latest, created_at), 0);
  await updateScopeCursor(cursorAt(relay), { newest: Math.min(newest, nowSeconds()) });
}

/** Keys that are to be replaced by those of an epoch. */
export interface WantedRotation {
  readonly scopeIdHex: Hex64;
  readonly newEpoch: Epoch;
}

/** What this device has of these rotations, with what has just been read. What is malformed is left out. */
export async function storedRekeyChunks(
  { idHex }: Pick<Community, 'idHex'>,
  wanted: readonly WantedRotation[],
  fresh: readonly PlainRumor[] = [],
): Promise<RekeyChunk[]> {
  const names = new Set(wanted.map(({ newEpoch, scopeIdHex }) => `${scopeIdHex}:${newEpoch}`));
  const stored = await loadRekeyRumorsFor(idHex, wanted).catch(() => []);
  // The parts of a large community are long.
  const chunks = await mapInSlices(mergeByRumorId(stored, fresh), parseOrNothing);
  return chunks.flatMap((chunk) => (chunk && names.has(`${chunk.scopeHex}:${chunk.newEpoch}`) ? chunk : []));
}

function parseOrNothing(rumor: PlainRumor): RekeyChunk | undefined {
  try {
    return parseRekeyRumor(rumor);
  } catch {
    return undefined;
  }
}
