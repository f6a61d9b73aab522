// Reads announcements of new keys. They are stored on the device, so that each is read and opened only once.
import { isClockMeasured, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { rekeyPassName } from '#src/core/names/kv-prefixes.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { type ReadAnswer, ReadPositions } from '#src/core/relay/read-positions.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { mayHideStream } from '#src/core/relay/relay-logins.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { type RekeyChunk, parseRekeyRumor } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, Epoch, Hex64, OpenedRumorRow, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { mergeByRumorId } from '../control/planes/merge-by-rumor-id.ts';
import { sortWraps } from '../control/planes/open-wraps.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { mergeScopeCursor } from '../history/merge-scope-cursors.ts';
import { loadScopeCursor, scopeCursors } from '../history/scope-cursor-store.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { loadRekeyRumorsFor } from '../store/rekey-rumors.ts';
import { filterUnseenPlaneWraps, markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { REKEY_PAGE, readRekeyPage, walkRekeyPages } from './read-rekey-pages.ts';

type Pool = Pick<RelayPool, 'relay'>;

/** Events may reach a relay some time after their date, especially if it accepts few at a time. */
const OVERLAP_SECS = 120;

export interface RekeyScope {
  /** The name under which progress is stored per relay. If omitted, everything is read. */
  readonly cursorAt?: (relay: RelayUrl) => string;
  /** Whether to stop at events that this device already has. Omitted if it may not have any. */
  readonly stopsAtKnown?: boolean;
  readonly keys: readonly StreamKey[];
}

export interface RekeyReading {
  /** New rumors that weren't on this device. All others can be loaded from it. */
  readonly rows: readonly OpenedRumorRow[];
  /** The relays that have returned everything that they show. */
  readonly wholeRelays: readonly RelayUrl[];
}

/** Reads all relays of a community concurrently, because each may lack something. */
export async function readRekeyScopes(
  pool: Pool,
  community: Pick<Community, 'idHex' | 'relays'>,
  scopes: readonly RekeyScope[],
  signal?: AbortSignal,
): Promise<RekeyReading> {
  const giveBackKeys = lendStreamAuthKeys(
    scopes.flatMap(({ keys }) => keys),
    community.relays,
  );
  const readings = await Promise.allSettled(
    community.relays.map((relay) => readRelay(pool, relay, community, scopes, signal)),
  );
  giveBackKeys();
  const answers = readings.flatMap((reading) => (reading.status === 'fulfilled' ? reading.value : []));
  return {
    rows: mergeByRumorId(...answers.map(({ rows }) => rows)),
    wholeRelays: community.relays.filter((_, at) => {
      const reading = readings[at];
      return reading?.status === 'fulfilled' && reading.value.isWhole;
    }),
  };
}

interface RelayAnswer {
  readonly rows: readonly OpenedRumorRow[];
  readonly isWhole: boolean;
}

async function readRelay(
  pool: Pool,
  relay: RelayUrl,
  { idHex }: Pick<Community, 'idHex'>,
  scopes: readonly RekeyScope[],
  signal: AbortSignal | undefined,
): Promise<RelayAnswer> {
  const keys = scopes.flatMap((scope) => scope.keys);
  const client = pool.relay(relay);
  await relayTimeSettled();
  const askedMs = steadyMs();
  const plans = await Promise.all(scopes.map((scope) => planReading(scope, relay)));
  const filters = plans.map(({ filter }) => filter);
  /** Streams of which the relay may have hidden something. */
  const hidden = new Set<string>();
  const onHidden = (pubkeys: readonly string[]) => {
    for (const pubkey of pubkeys) hidden.add(pubkey);
  };
  await waitForStreamAuth(relay, () => keys);
  const firstPages = await readRekeyPage(client, filters, { signal, onHidden });
  const rows: OpenedRumorRow[] = [];
  let isKept = true;
  const answerNow = (): ReadAnswer => ({ relays: [relay], askedMs, isStored: isKept });
  const readings = await Promise.all(
    plans.map(async (planned) => {
      const { filter, stopsAtKnown } = planned;
      const firstPage = firstPages.filter(({ pubkey }) => filter.authors.includes(pubkey));
      const plan = withArrived(planned, firstPage);
      const onPage = async (wraps: readonly NostrEvent[], oldest: number) => {
        // Other relays send the same wraps concurrently. Processing them sequentially opens each only once.
        const taken = await runSerialByKey(`rekey of ${idHex}`, () => takeRekeyWraps(idHex, wraps, keys));
        rows.push(...taken.rows);
        isKept &&= taken.isStored;
        // A full page ends before the relay's answer, so `hidden` isn't known yet.
        const mayHide = filter.authors.some((pubkey) => mayHideStream(relay, pubkey));
        if (wraps.length >= REKEY_PAGE && !mayHide) await notePage(plan, answerNow(), oldest);
        return taken.isNew;
      };
      const isWhole = await walkRekeyPages({
        relay: client,
        filter,
        firstPage,
        onPage,
        onHidden,
        stopsAtKnown,
        signal,
      });
      const isHidden = filter.authors.some((pubkey) => hidden.has(pubkey));
      if (isWhole && !isHidden) await noteWhole(plan, answerNow());
      return isWhole;
    }),
  );
  const answer = { rows, isWhole: readings.every(Boolean) };
  if (!answer.isWhole || !isKept || hidden.size > 0 || !plans.some(({ pass }) => pass.until !== undefined))
    return answer;
  // Reads what has arrived since the interrupted read started.
  const newer = await readRelay(pool, relay, { idHex }, scopes, signal);
  return { rows: [...rows, ...newer.rows], isWhole: newer.isWhole };
}

/** Opens and stores wraps that this device hasn't seen yet. */
async function takeRekeyWraps(idHex: CommunityId, wraps: readonly NostrEvent[], keys: readonly StreamKey[]) {
  const unseen = await filterUnseenPlaneWraps(wraps);
  const { junk, rows } = await sortWraps(unseen, keys);
  const isStored = await ingestPlaneRumors(idHex, rows, 'rekey');
  if (isStored) markPlaneWrapsSeen([...junk, ...rows.map(({ wrapId }) => wrapId)]);
  return { isStored, rows, isNew: unseen.length > 0 };
}

/** A backward walk to `since`, starting where an earlier one was interrupted, or now. */
interface RekeyPass {
  readonly since: number;
  readonly until?: number;
  readonly began: number;
}

const interruptedReads = new ReadPositions<RekeyPass>({ nameOf: rekeyPassName, newestOf: ({ began }) => began });

interface ReadingPlan {
  /** `undefined` if everything is read regardless of earlier reads. */
  readonly cursor: string | undefined;
  readonly pass: RekeyPass;
  readonly filter: NostrFilter & { readonly authors: readonly string[] };
  readonly stopsAtKnown: boolean;
}

const cursorName = (name: string): string => `v2:${name}`;

/**
 * Up to when the scope has been read. Older builds could skip announcements, so their progress only counts where this
 * device already has some.
 */
async function readUntil(name: string | undefined, hasSome: boolean): Promise<number> {
  if (name === undefined) return 0;
  const cursor = (await loadScopeCursor(cursorName(name))) ?? (hasSome ? await loadScopeCursor(name) : undefined);
  return cursor?.newest ?? 0;
}

async function planReading(scope: RekeyScope, relay: RelayUrl): Promise<ReadingPlan> {
  const { cursorAt, keys } = scope;
  const name = cursorAt?.(relay);
  const cursor = name && cursorName(name);
  const cut = cursor === undefined ? undefined : await interruptedReads.load(cursor);
  const newest = await readUntil(name, scope.stopsAtKnown !== undefined);
  const nowSecs = nowSeconds();
  const known = Math.min(newest, nowSecs);
  // If the clock may be ahead, announcements that follow soon would count as read. So only what arrives counts then, and
  // 1 shows that the scope was read although it was empty.
  const began = isClockMeasured() ? nowSecs : Math.max(known, 1);
  const pass = cut ?? { since: Math.max(0, known - OVERLAP_SECS), began };
  const { since, until } = pass;
  const stopsAtKnown = scope.stopsAtKnown === true && newest > 0 && !cut;
  const filter = {
    kinds: [STREAM_WRAP_KIND],
    authors: keys.map(({ pk }) => pk),
    // The newest event shows whether there is anything new.
    limit: stopsAtKnown ? 1 : REKEY_PAGE,
    ...(since > 0 && { since }),
    ...(until !== undefined && { until }),
    // An event with a future date would stay the newest and hide others that arrive meanwhile.
    ...(stopsAtKnown && { until: nowSecs }),
  };
  return { cursor, pass, filter, stopsAtKnown };
}

/** Everything up to the newest announcement counts as read, even if the present time isn't known. */
function withArrived(plan: ReadingPlan, firstPage: readonly NostrEvent[]): ReadingPlan {
  const nowSecs = nowSeconds();
  const dates = firstPage.map(({ created_at }) => created_at).filter((secs) => secs <= nowSecs);
  return { ...plan, pass: { ...plan.pass, began: Math.max(plan.pass.began, ...dates) } };
}

/** The page has been stored. If the read is interrupted, the next one continues from this second. */
async function notePage({ cursor, pass, stopsAtKnown }: ReadingPlan, answer: ReadAnswer, until: number): Promise<void> {
  if (cursor !== undefined && !stopsAtKnown) await interruptedReads.advance(cursor, answer, () => ({ ...pass, until }));
}

async function noteWhole({ cursor, pass }: ReadingPlan, answer: ReadAnswer): Promise<void> {
  if (cursor === undefined) return;
  await scopeCursors.advance(cursor, answer, (stored) => mergeScopeCursor(stored, { newest: pass.began }));
  await interruptedReads.change(cursor, () => undefined);
}

/** Identifies a key rotation by its scope and the new epoch. */
export interface WantedRotation {
  readonly scopeIdHex: Hex64;
  readonly newEpoch: Epoch;
}

/** Combines the stored chunks of these rotations with newly read ones. Skips malformed ones. */
export async function storedRekeyChunks(
  { idHex }: Pick<Community, 'idHex'>,
  wanted: readonly WantedRotation[],
  fresh: readonly PlainRumor[] = [],
): Promise<RekeyChunk[]> {
  const names = new Set(wanted.map(({ newEpoch, scopeIdHex }) => `${scopeIdHex}:${newEpoch}`));
  const stored = await loadRekeyRumorsFor(idHex, wanted).catch(() => []);
  // In slices, because those of a large community are long.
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
