// Sends one request for what several communities need from a relay, and then reads their older pages, one community
// after another.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs, nowSeconds, sleep } from '#src/core/clock.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool } from '#src/core/contracts/relay.ts';
import { elapsedText, syncLog } from '#src/core/debug/sync-log.ts';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { cryptoWorkerCount } from '#src/core/relay/crypto-workers.ts';
import { patientPool, relayWith } from '#src/core/relay/patient-relay.ts';
import type { ReadAnswer } from '#src/core/relay/read-positions.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { mayHideStream } from '#src/core/relay/relay-logins.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '../../history/wait-for-stream-auth.ts';
import { controlSnapshotIds } from '../../store/control-snapshot-marks.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { filterUnseenPlaneWraps, markPlaneWrapsSeen } from '../../store/seen-wraps.ts';
import { ingestPlaneRumors, rowsOfPlane } from '../../store/store-rumors.ts';
import { prepareToOpen } from '../../opening/open-together.ts';
import { showAfterKeyCheck, showFirstEntries } from '../../wire/check-keys.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import {
  type GuestbookCursor,
  guestbookCursors,
  type GuestbookPass,
  nextGuestbookCursor,
  planGuestbookPass,
  readWholeLater,
} from './guestbook-cursor.ts';
import { prepareToFold } from '../folding/control-folder.ts';
import { type ArrivingControl, arrivingControl } from './arriving-control.ts';
import { isJunkWrap, junkWrapsReady, markJunkWraps } from './junk-wraps.ts';
import { sortWraps } from './open-wraps.ts';
import { controlAnchor, noteControlRead } from './plane-floors.ts';
import type { PlaneScope } from './plane-scope.ts';
import {
  isControlMissing,
  noteControlAnswer,
  noteControlMissing,
  noteControlSilent,
  setControlStatus,
  setWalkStatus,
  showsControl,
} from './plane-status.ts';
import { noteGuestbookPage, shareGuestbookWalk } from './share-guestbook-walk.ts';
import { askForWraps, mayBeCutOff, PAGE_WRAPS, type PlaneWalkResult, walkPlanePages } from './walk-plane-pages.ts';

const OVERLAP_SECS = 3_600;
const ATTEMPTS = 2;
const RETRY_MS = 250;

/**
 * Wraps that were opened since the page was loaded, and stored or are being stored. Each has its write, which resolves
 * to whether everything was stored. Other relays send the whole guestbook again, which can be long.
 */
const openedHere = new BoundedMap<string, Promise<boolean>>(50_000);

export const forgetOpenedPlaneWraps = (): void => openedHere.clear();

/** The scopes that are being read to the end, once the relay has started to answer. The rest can take long. */
const comingWhole = new Set<string>();

export const isComingWhole = (scope: string): boolean => comingWhole.has(scope);

export interface PlaneOutcome {
  readonly fresh: readonly OpenedRumorRow[];
  readonly isReached: boolean;
  readonly isTruncated: boolean;
}

/** The request for one scope, and its results so far. */
interface ScopeRead {
  readonly scope: PlaneScope;
  readonly filter: NostrFilter;
  /** Whether the device has no data of this plane. Then wraps also count that it has opened before. */
  readonly isEmpty: boolean;
  readonly pass?: GuestbookPass;
  readonly cursor?: GuestbookCursor;
  readonly fresh: Map<EventId, OpenedRumorRow>;
  /** How many of these rows screens have been notified of. */
  announced: number;
  isReached: boolean;
  isTruncated: boolean;
  /** The writes of all wraps that this relay has sent, including those that another one had sent before. */
  readonly writes: Set<Promise<boolean>>;
  storeFailed: boolean;
  junkCount: number;
}

/**
 * Never rejects: what a relay doesn't deliver comes from another one, or next time. `onHaste`: called if the batch
 * doesn't let other requests go first.
 */
export async function readPlaneBatch(
  pool: Pick<RelayPool, 'relay'>,
  url: string,
  scopes: readonly PlaneScope[],
  onHaste?: () => void,
): Promise<ReadonlyMap<string, PlaneOutcome>> {
  await junkWrapsReady();
  // Control entries first, because nothing can be rendered without them, and a guestbook can be long.
  const inOrder = scopes.toSorted((a, b) => Number(b.plane === 'control') - Number(a.plane === 'control'));
  const reads = await Promise.all(inOrder.map(planRead));
  const canWait = ({ isEmpty, scope }: ScopeRead) =>
    scope.maxAgeMs !== undefined && !isEmpty && !(scope.plane === 'control' && isControlMissing(scope.scope));
  const isPatient = reads.every(canWait);
  const isUrgent = reads.some(({ isEmpty, scope }) => isEmpty && scope.plane === 'control');
  const relay = relayWith((isPatient ? patientPool(pool) : pool).relay(url), isUrgent ? { isUrgent } : {});
  if (!isPatient) onHaste?.();
  if (isUrgent) {
    prepareToOpen();
    prepareToFold();
  }
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const startMs = steadyMs();
    try {
      await readBatch(relay, url, reads);
      void askIfShown(relay, reads);
      break;
    } catch (error) {
      const reason = reasonOf(error);
      const summary = `${elapsedText(startMs)} (${reads.length} scope(s), attempt ${attempt}): ${reason}`;
      syncLog('sweep', `${url} sweep FAILED in ${summary}`);
      if (attempt < ATTEMPTS) await sleep(RETRY_MS);
      else for (const { scope } of reads) noteSilence(scope);
    }
    if (attempt < ATTEMPTS) await waitForStreamAuth(url, () => scopes.flatMap(({ groups }) => groups));
  }
  for (const { scope } of reads) comingWhole.delete(scope.scope);
  await Promise.all(reads.flatMap(({ writes }) => [...writes]));
  for (const read of reads) announceNews(read);
  return new Map(
    reads.map(({ fresh, isReached, isTruncated, scope }) => [
      scope.scope,
      { fresh: [...fresh.values()], isReached, isTruncated },
    ]),
  );
}

/** Lets screens read the store while other scopes of the batch are still loading. */
function announceNews(read: ScopeRead): void {
  const { communityIdHex, plane } = read.scope;
  if (read.fresh.size === read.announced) return;
  read.announced = read.fresh.size;
  const announce = () => announceWireScopes([PLANE_SCOPES[plane](communityIdHex)]);
  if (plane !== 'control') announce();
  else if (read.isEmpty) showFirstEntries(communityIdHex, announce);
  else showAfterKeyCheck(communityIdHex, announce);
}

async function planRead(scope: PlaneScope): Promise<ScopeRead> {
  const isEmpty = await holdsNothing(scope);
  const filter = { kinds: [STREAM_WRAP_KIND], authors: scope.groups.map(({ pk }) => pk), limit: PAGE_WRAPS };
  const read = {
    scope,
    isEmpty,
    fresh: new Map(),
    announced: 0,
    isReached: false,
    isTruncated: false,
    writes: new Set<Promise<boolean>>(),
    storeFailed: false,
  };
  if (scope.plane === 'control') {
    if (isEmpty) noteControlMissing(scope.scope, true);
    const anchor = scope.exhaustive || isEmpty ? undefined : await controlAnchor(scope.scope);
    const since = anchor === undefined ? {} : { since: Math.max(0, anchor - OVERLAP_SECS) };
    return { ...read, filter: { ...filter, ...since }, junkCount: 0 };
  }
  const stored = isEmpty ? undefined : await guestbookCursors.load(scope.scope);
  const pass = planGuestbookPass(stored, nowSeconds());
  const bounds = { ...(pass.since > 0 && { since: pass.since }), ...(pass.until && { until: pass.until }) };
  return { ...read, filter: { ...filter, ...bounds }, pass, cursor: stored, junkCount: 0 };
}

/** Also true for a community with a new root if nothing from its new control address is known. */
async function holdsNothing({ communityIdHex, groups, plane, refounded }: PlaneScope): Promise<boolean> {
  try {
    const [current] = plane === 'control' && refounded ? groups : [];
    const isNewRoot = current !== undefined && !(await controlSnapshotIds(communityIdHex, current.pk));
    return isNewRoot || (await loadPlaneRumors(communityIdHex, plane, { limit: 1 })).length === 0;
  } catch {
    return true;
  }
}

async function readBatch(relay: RelayClient, url: string, reads: readonly ScopeRead[]): Promise<void> {
  const [startedSecs, askedMs] = [nowSeconds(), steadyMs()];
  for (const read of reads) {
    read.junkCount = 0;
    if (read.scope.plane === 'control') setControlStatus(read.scope.scope, undefined);
  }
  const wraps = await askForWraps(
    relay,
    reads.map(({ filter }) => filter),
    earlyOpenerOf(reads),
  );
  for (const { scope } of reads) if (scope.exhaustive) comingWhole.add(scope.scope);
  const pageOf = ({ filter: { authors } }: ScopeRead) =>
    wraps.filter(({ kind, pubkey }) => kind === STREAM_WRAP_KIND && authors?.includes(pubkey));
  // Some relays apply their limit to all filters together, and may have left out whole planes. Only those with at least
  // half of the answer can be read on from their oldest entry.
  const isFull = reads.length > 1 && mayBeCutOff(wraps.length);
  const crowdedOut = isFull ? reads.filter((read) => pageOf(read).length < wraps.length / 2) : [];
  const smallerBatches = chunksOf(crowdedOut, Math.ceil(crowdedOut.length / 2));
  for (const read of reads) {
    const smaller = smallerBatches.find((batch) => batch.includes(read));
    if (smaller?.[0] === read) await readBatch(relay, url, smaller);
    if (smaller) continue;
    const startMs = steadyMs();
    const { filter, fresh, isEmpty, pass, scope } = read;
    const authors = new Set(filter.authors);
    const firstPage = pageOf(read);
    // Other relays send the same wraps concurrently. Pages are processed one by one, so that each wrap is opened only
    // once.
    const arriving = arrivingIn(read);
    const turn = `${scope.plane} of ${scope.communityIdHex}`;
    const onPage = async (page: readonly NostrEvent[]) => {
      const count = await runSerialByKey(turn, () => takePage(read, page));
      if (scope.plane === 'guestbook') noteGuestbookPage([...authors].join(), count);
      // Screens that have nothing to show yet needn't wait until the relay has confirmed that there is no more.
      if (isEmpty && page[0] === firstPage[0] && !mayBeCutOff(page.length)) {
        arriving?.storeNow();
        await Promise.all(read.writes);
        announceNews(read);
      }
      return count > 0;
    };
    const walkDown = (coveredDownTo?: number) =>
      walkPlanePages({
        relay,
        url,
        filter,
        firstPage,
        isExhaustive: scope.exhaustive ?? false,
        isOver: scope.isOver,
        coveredDownTo,
        onWrap: earlyOpenerOf([read]),
        onPage,
      });
    const isWholeGuestbook = pass?.since === 0 && pass.until === undefined;
    // A screen that waits for app data doesn't wait for a read that lets all other requests go first.
    const isApart = scope.plane === 'appData' && scope.maxAgeMs === undefined;
    const walk = isWholeGuestbook
      ? await shareGuestbookWalk([...authors, ...(isApart ? ['awaited'] : [])].join(), pass.began, walkDown)
      : await walkDown();
    arriving?.passOn(scope.scope, walk.total);
    // Another read may have received the same before, but not have finished yet. Then screens haven't heard of it.
    if ((arriving || isApart) && walk.total > 0 && fresh.size === 0) read.announced = -1;
    read.storeFailed = (await Promise.all(read.writes)).includes(false);
    const summary = `${walk.total} event(s), ${fresh.size} new in ${elapsedText(startMs)}`;
    syncLog('sweep', `${scope.scope} → ${summary} (${modeText(read, walk)}, authors×${scope.groups.length})`);

    read.isTruncated = walk.isTruncated;
    read.isReached = walk.total > 0 || scope.groups.some(({ pk }) => !mayHideStream(url, pk));
    const answer = { relays: [url], askedMs, isStored: !read.storeFailed };
    if (scope.plane === 'control') await settleControl(read, answer, firstPage, notAhead(startedSecs), walk.total);
    else await settleWalk(read, answer, walk);
    announceNews(read);
  }
}

/** The clock may have been ahead when a read began, and been corrected since. */
const notAhead = (secs: number): number => Math.min(secs, nowSeconds());

function noteSilence({ plane, scope }: PlaneScope): void {
  if (plane === 'control') noteControlSilent(scope);
  else setWalkStatus(scope, undefined);
}

/** If nothing is new, the answer is empty, whether the relay shows this account the entries or not. */
async function askIfShown(relay: RelayClient, reads: readonly ScopeRead[]): Promise<void> {
  const unknown = reads.filter(
    ({ filter, scope }) => scope.plane === 'control' && filter.since !== undefined && !showsControl(scope.scope),
  );
  if (unknown.length === 0) return;
  const filters = unknown.map(({ filter: { authors, kinds } }) => ({ authors, kinds, limit: 1 }));
  const wraps = await askForWraps(relay, filters).catch(() => undefined); // The next read asks again.
  for (const { filter, scope } of wraps ? unknown : []) {
    noteControlAnswer(
      scope.scope,
      wraps?.some(({ pubkey }) => filter.authors?.includes(pubkey)),
    );
  }
}

function modeText({ filter: { since, until }, scope }: ScopeRead, { stoppedAt }: PlaneWalkResult): string {
  if (scope.plane === 'control') return since === undefined ? 'full' : `delta since=${since}`;
  return `since=${since ?? '∅'}${until ? ` until=${until}` : ''}${stoppedAt ? `, stopped at ${stoppedAt}` : ''}`;
}

const arrivingIn = ({ isEmpty, scope }: ScopeRead): ArrivingControl | undefined =>
  isEmpty && scope.plane === 'control' ? arrivingControl(scope) : undefined;

/** Opens the entries of new communities while the rest of their page is still arriving, if there are workers for it. */
function earlyOpenerOf(reads: readonly ScopeRead[]): ((wrap: NostrEvent) => void) | undefined {
  const arriving = reads.flatMap((read) => arrivingIn(read) ?? []);
  if (arriving.length === 0 || cryptoWorkerCount() === 1) return undefined;
  return (wrap) => {
    if (!isJunkWrap(wrap) && !openedHere.has(wrap.id)) for (const each of arriving) each.openEarly(wrap);
  };
}

/**
 * Resolves to the number of entries that were new to the device. On the first visit, they are still being stored then:
 * that takes long, and the next page needn't wait for it.
 */
async function takePage(read: ScopeRead, page: readonly NostrEvent[]): Promise<number> {
  const { fresh, isEmpty, scope } = read;
  const { groups, plane } = scope;
  for (const { id } of page) {
    const earlier = openedHere.get(id);
    if (earlier) read.writes.add(earlier);
  }
  const unread = isEmpty
    ? page.filter((wrap) => !isJunkWrap(wrap) && !openedHere.has(wrap.id))
    : await filterUnseenPlaneWraps(page);
  const arriving = arrivingIn(read);
  const { junk, rows } = await (arriving?.open(unread) ?? sortWraps(unread, groups));
  markPlaneWrapsSeen(junk);
  if (plane === 'control') {
    markJunkWraps(junk);
    read.junkCount += page.filter(isJunkWrap).length;
  }
  for (const row of rows) fresh.set(row.rumorId, row);
  const writing = arriving ? arriving.add(rowsOfPlane(rows, plane), (held) => store(scope, held)) : store(scope, rows);
  for (const { wrapId } of rows) openedHere.set(wrapId, writing);
  read.writes.add(writing);
  if (!isEmpty) await writing;
  return rows.length;
}

/** Resolves to whether everything was stored. */
async function store(
  { communityIdHex, keep, plane, refounded }: PlaneScope,
  rows: readonly OpenedRumorRow[],
): Promise<boolean> {
  const isStored = await ingestPlaneRumors(communityIdHex, keep?.(rows) ?? rows, plane, { refounded });
  if (isStored) markPlaneWrapsSeen(rows.map(({ wrapId }) => wrapId));
  else for (const { wrapId } of rows) openedHere.delete(wrapId);
  return isStored;
}

async function settleControl(
  read: ScopeRead,
  answer: ReadAnswer,
  firstPage: readonly NostrEvent[],
  startedSecs: number,
  total: number,
): Promise<void> {
  const { filter, fresh, isReached, isTruncated, junkCount, scope } = read;
  setControlStatus(scope.scope, { isReached, isTruncated, junkCount });
  // Another relay may have sent the same entries before. Damaged copies aren't marked as junk.
  const hasEntries = fresh.size > 0 || firstPage.some((wrap) => !isJunkWrap(wrap) && eventIdMatches(wrap));
  if (hasEntries) noteControlMissing(scope.scope, false);
  noteControlAnswer(scope.scope, hasEntries || (filter.since === undefined ? false : undefined));
  if (!isReached || scope.isOver?.()) return;
  const isWhole = filter.since === undefined;
  await noteControlRead(scope.scope, answer, { isWhole, isTruncated, startedSecs, count: total - junkCount });
}

async function settleWalk(
  read: ScopeRead,
  answer: ReadAnswer,
  { isSpared, stoppedAt }: PlaneWalkResult & { readonly isSpared?: boolean },
): Promise<void> {
  const { cursor, isReached, pass, scope } = read;
  if (!pass) return;
  const end = nextGuestbookCursor(cursor, { ...pass, began: notAhead(pass.began) }, stoppedAt);
  const next = isSpared && !end.pass ? readWholeLater(end) : end;
  const isNoted = isReached && (await guestbookCursors.advance(scope.scope, answer, () => next)) !== undefined;
  const isFinished = stoppedAt === undefined && isNoted;
  setWalkStatus(scope.scope, isReached ? isFinished : undefined);
  read.isReached = isReached && isFinished;
  read.isTruncated = isReached && !isFinished;
}
