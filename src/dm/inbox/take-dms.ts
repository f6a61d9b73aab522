// The single entry point for private messages: decrypts and stores them, and passes them on for notifications.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { lazyModule } from '#src/core/waves.ts';
import { dispatchNotifyCandidates, markWrapsRouted } from '#src/core/wire/notify-candidates.ts';
import { gateBulkDecrypt, getDecryptConsent, needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { DM_CALL_KIND } from '../calls/call-notification.ts';
import { APP_PEER_KIND, DM17_KINDS } from '../protocol/kinds.ts';
import type { OpenResult } from '../protocol/read-message.ts';
import { withArrivalTimes } from '../store/arrival-times.ts';
import { storeDm17Rows } from '../store/store-rows.ts';
import type { Dm17Context, Dm17RumorRow } from '../types.ts';
import { dm17NotifyCandidates } from './dm-candidates.ts';
import { filterUnopenedWraps, markWrapsOpened } from './opened-wraps.ts';
import { openDms } from './opening/open-dms.ts';

const loadAppPeers = lazyModule('elsewhere', () => import('./app-peers.ts'));

export interface TakeOptions {
  /** The user is viewing messages, and may be asked whether many of them may be decrypted. */
  readonly interactive?: boolean;
  /** The wraps are old and won't be requested again. */
  readonly isHistory?: boolean;
  readonly signal?: AbortSignal;
}

export interface TakenDms {
  /** Whether all wraps are settled. If not, they must be fetched again. */
  readonly isDone: boolean;
  readonly opened: number;
  readonly unopened: number;
}

const NOTHING: TakenDms = { isDone: true, opened: 0, unopened: 0 };

/** When wraps arrived, in unix seconds. Also kept for wraps that can't be decrypted yet. */
const seenComing = new BoundedMap<string, number>(4_096);

export const noteArrivalOf = (wraps: readonly NostrEvent[], atSecs: number): void => {
  for (const { id } of wraps) seenComing.recall(id, () => atSecs);
};

/** Whether the account's signer may be used without prompting the user. */
export const mayDecryptQuietly = ({ method }: Pick<Dm17Context, 'method'>): boolean =>
  !needsDecryptConsent(method) || getDecryptConsent() === 'allowed';

/** Decrypts and stores wraps, skipping those already handled. Never rejects. */
export async function takeDms(
  context: Dm17Context,
  wraps: readonly NostrEvent[],
  { interactive = false, isHistory = false, signal }: TakeOptions = {},
): Promise<TakenDms> {
  const { method, self, signer } = context;
  // Expired ones don't count as opened: with a wrong clock, they may still be valid. Calls are stored for devices that
  // are notified by push, and opening them could prompt the user while the phone rings.
  const valid = wraps.filter(({ tags }) => !isExpired(tags, nowSeconds()) && tagValue(tags, 'k') !== `${DM_CALL_KIND}`);
  const fresh = await filterUnopenedWraps(self, valid);
  if (fresh.length === 0) return NOTHING;
  const refused = { isDone: false, opened: 0, unopened: fresh.length };
  if (!interactive && !mayDecryptQuietly(context)) return refused;
  const items = fresh.map(({ content, pubkey }) => ({ counterparty: pubkey, ciphertext: content }));
  if (!(await gateBulkDecrypt(signer, 'nip44', items, needsDecryptConsent(method)))) return refused;

  const results = await openDms(context, fresh, { cache: !isHistory, signal });
  const opened = results.flatMap((result) => (result && 'row' in result ? [result.row] : []));
  const rows = await withArrivalTimes(self, opened, arrivalOf);
  // The account may be logging out.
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
  const peers = await loadAppPeers.ahead().catch(() => undefined); // Peers repeat their announcements.
  for (const row of rows) peers?.takeAppPeer(row);
}

/** Undefined for messages that weren't seen arriving. Those with a future date count as arrived now. */
function arrivalOf({ createdAt, wrapId }: Dm17RumorRow): number | undefined {
  const nowSecs = nowSeconds();
  return (wrapId && seenComing.get(wrapId)) ?? (createdAt > nowSecs ? nowSecs : undefined);
}

/** Wraps with a future date aren't settled, so they are opened again until their time has come. */
const isSettled = (result: OpenResult | undefined, isStored: boolean): boolean =>
  result !== undefined && ('refused' in result || ('row' in result && isStored));
