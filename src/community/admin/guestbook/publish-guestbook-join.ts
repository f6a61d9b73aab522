import { deviceMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import {
  beginGuestbookJoinAttempt,
  clearPendingGuestbookJoin,
  getPendingGuestbookJoin,
  type PendingGuestbookJoin,
  writePendingGuestbookJoin,
} from './pending-guestbook-joins.ts';

/** Delays after the first, second… failure. The last one is repeated. */
export const GUESTBOOK_JOIN_BACKOFF_MS = [60_000, 300_000, 900_000, 1_800_000, 3_600_000] as const;
export const GUESTBOOK_RELAY_TIMEOUT_MS = 8_000;

/** Makes one attempt to publish the account's own join. Resolves to whether a relay has accepted it; never rejects. */
export async function publishGuestbookJoin(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signer: Signer,
  viewer: Pubkey,
): Promise<boolean> {
  const { idHex, relays } = community;
  const join = getPendingGuestbookJoin(viewer, idHex);
  const end = join && beginGuestbookJoinAttempt(viewer, idHex);
  if (!end) return false;
  const label = `join ${idHex.slice(0, 8)}`;
  try {
    const wrap = await wrapOf(join, community, signer);
    if (!wrap) return false;
    if (relays.length === 0) throw new Error('no relays');
    await publish(pool, relays, wrap);
    clearPendingGuestbookJoin(viewer, idHex);
    syncLog('guestbook', `${label} accepted`);
    return true;
  } catch (error) {
    const reason = reasonOf(error);
    noteFailure(viewer, community, reason);
    syncLog('guestbook', `${label} not published (${reason}); retrying later`);
    return false;
  } finally {
    end();
  }
}

/** Signed once per root. Resolves to `undefined` if the user left the community while the signer was asked. */
async function wrapOf(
  { attribution, epoch, ms, viewer, wrap }: PendingGuestbookJoin,
  community: Community,
  signer: Signer,
): Promise<NostrEvent | undefined> {
  const currentEpoch = String(community.rootEpoch);
  if (wrap && epoch === currentEpoch) return wrap;
  const rumor = buildJoinRumor(viewer, ms, attribution);
  const signed = await wrapGuestbookRumor(rumor, currentGuestbookStreamKey(community), signer);
  const current = getPendingGuestbookJoin(viewer, community.idHex);
  if (!current) return undefined;
  writePendingGuestbookJoin({ ...current, wrap: signed, epoch: currentEpoch });
  return signed;
}

/** Rejects if no relay accepts the wrap. */
async function publish(pool: Pick<RelayPool, 'relay'>, relays: readonly string[], wrap: NostrEvent): Promise<void> {
  const signal = AbortSignal.timeout(GUESTBOOK_RELAY_TIMEOUT_MS);
  const answers = relays.map(async (url) => pool.relay(url).event(wrap, { signal }));
  const outcomes = await Promise.allSettled(answers);
  if (!outcomes.some(({ status }) => status === 'fulfilled')) throw new Error('no relay accepted the join');
  oweToRelays(wrap, relays, answers);
}

function noteFailure(viewer: Pubkey, { idHex }: Community, lastError: string): void {
  const current = getPendingGuestbookJoin(viewer, idHex);
  if (!current) return;
  const failures = current.failures + 1;
  const waitMs = GUESTBOOK_JOIN_BACKOFF_MS[failures - 1] ?? GUESTBOOK_JOIN_BACKOFF_MS.at(-1)!;
  writePendingGuestbookJoin({ ...current, failures, lastError, nextAttemptAt: deviceMs() + waitMs });
}
