// The one way in for private messages: opened, stored, and told to whoever decides about notifications.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { lazyModule } from '#src/core/waves.ts';
import { dispatchNotifyCandidates, markWrapsRouted } from '#src/core/wire/notify-candidates.ts';
import { gateBulkDecrypt, getDecryptConsent, needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { APP_PEER_KIND, DM17_KINDS } from '../protocol/kinds.ts';
import type { OpenResult } from '../protocol/read-letter.ts';
import { withArrivalTimes } from '../store/arrival-times.ts';
import { storeDm17Rows } from '../store/store-rows.ts';
import type { Dm17Context, Dm17RumorRow } from '../types.ts';
import { dm17NotifyCandidates } from './dm-candidates.ts';
import { filterUnopenedWraps, markWrapsOpened } from './opened-wraps.ts';
import { openLetters } from './opening/open-letters.ts';

const loadAppPeers = lazyModule('elsewhere', () => import('./app-peers.ts'));

export interface TakeOptions {
  /** Somebody is looking: the person may be asked whether many messages may be decrypted. */
  readonly interactive?: boolean;
  /** They are old, and nobody asks for them again. */
  readonly isHistory?: boolean;
  readonly signal?: AbortSignal;
}

export interface TakenLetters {
  /** Nothing is left to be done for any of them. Otherwise they have to come again. */
  readonly isDone: boolean;
  readonly opened: number;
  readonly unopened: number;
}

const NOTHING: TakenLetters = { isDone: true, opened: 0, unopened: 0 };

/** When wraps were seen coming, in unix seconds, also while they can't be opened. */
const seenComing = new BoundedMap<string, number>(4_096);

export const noteArrivalOf = (wraps: readonly NostrEvent[], atSecs: number): void => {
  for (const { id } of wraps) seenComing.recall(id, () => atSecs);
};

/** Whether the account's signer may be asked without anybody looking. */
export const mayDecryptQuietly = ({ method }: Pick<Dm17Context, 'method'>): boolean =>
  !needsDecryptConsent(method) || getDecryptConsent() === 'allowed';

/** Takes in wraps that may have come before. It never fails. */
export async function takeLetters(
  context: Dm17Context,
  wraps: readonly NostrEvent[],
  { interactive = false, isHistory = false, signal }: TakeOptions = {},
): Promise<TakenLetters> {
  const { method, self, signer } = context;
  const fresh = await filterUnopenedWraps(self, wraps);
  if (fresh.length === 0) return NOTHING;
  const refused = { isDone: false, opened: 0, unopened: fresh.length };
  if (!interactive && !mayDecryptQuietly(context)) return refused;
  const items = fresh.map(({ content, pubkey }) => ({ counterparty: pubkey, ciphertext: content }));
  if (!(await gateBulkDecrypt(signer, 'nip44', items, needsDecryptConsent(method)))) return refused;

  const results = await openLetters(context, fresh, { cache: !isHistory, signal });
  const opened = results.flatMap((result) => (result && 'row' in result ? [result.row] : []));
  const rows = await withArrivalTimes(self, opened, arrivalOf);
  // The account may be on its way out.
  if (signal?.aborted || isSyncStopped()) return refused;
  const kept = rows.filter(({ kind }) => DM17_KINDS.includes(kind));
  const isStored = await storeDm17Rows(self, kept);
  if (!isHistory) dispatchNotifyCandidates(dm17NotifyCandidates(kept, self));
  markWrapsRouted(rows.flatMap(({ wrapId }) => wrapId ?? []));
  void takeAppPeers(rows.filter(({ kind }) => kind === APP_PEER_KIND));
  const settled = fresh.filter((_, at) => isSettled(results[at], isStored)).map(({ id }) => id);
  markWrapsOpened(self, settled, isHistory);
  const isAnswered = results.every((result) => result && !('unavailable' in result));
  return { isDone: isAnswered && isStored, opened: rows.length, unopened: fresh.length - rows.length };
}

async function takeAppPeers(rows: readonly Dm17RumorRow[]): Promise<void> {
  if (rows.length === 0) return;
  const peers = await loadAppPeers.ahead().catch(() => undefined); // They tell it again.
  for (const row of rows) peers?.takeAppPeer(row);
}

/** Nothing for what was not seen coming, unless it is dated ahead: nothing has come later than now. */
function arrivalOf({ createdAt, wrapId }: Dm17RumorRow): number | undefined {
  const nowSecs = nowSeconds();
  return (wrapId && seenComing.get(wrapId)) ?? (createdAt > nowSecs ? nowSecs : undefined);
}

/** What is dated ahead is opened again until its time has come. */
const isSettled = (result: OpenResult | undefined, isStored: boolean): boolean =>
  result !== undefined && ('refused' in result || ('row' in result && isStored));
