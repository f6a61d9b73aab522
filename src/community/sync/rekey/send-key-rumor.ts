import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { sendAtPace } from '#src/core/publish/send-at-pace.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { rumorSendMs } from '#src/community/protocol/codec/rumor-send-ms.ts';
import type { OpenedRumorRow, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { settleAfterFirstSuccess } from '../control/settle-after-first-success.ts';

type Pool = Pick<RelayPool, 'relay'>;

/** Allows several parts of 60 KB to be sent concurrently over a slow connection. */
const TIMEOUT_MS = 20_000;

/**
 * Signs a rumor and sends it to a stream that only members can read. Resolves to the rumor as recipients will receive
 * it, or to `undefined` if no relay accepted it.
 */
export async function sendKeyRumor(
  pool: Pool,
  relays: readonly string[],
  signer: Pick<Signer, 'signEvent'>,
  rumor: StreamRumor,
  streamKey: StreamKey,
): Promise<OpenedRumorRow | undefined> {
  registerStreamAuthKeys([streamKey], relays);
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, streamKey, signer);
  await giveWay();
  const wrap = await wrapStreamSeal(seal, streamKey, nowSeconds());
  await giveWay();
  if (!(await sendToRelays(pool, relays, wrap))) return undefined;
  const { created_at: createdAt, id: rumorId, pubkey: author, ...said } = rumor;
  const from = { wrapId: wrap.id as EventId, streamPk: streamKey.pk, sealKind: ENCRYPTED_SEAL_KIND, seal } as const;
  return { ...said, ...from, rumorId, author, createdAt, ms: rumorSendMs(createdAt, rumor.tags) };
}

/**
 * Sends an event to all relays concurrently. Resolves to `false` if none accepted it. After the first success, the
 * others get a little more time. Rate-limited relays are only awaited if necessary, and get what they lack afterwards.
 */
export async function sendToRelays(
  pool: Pool,
  relays: readonly string[],
  event: NostrEvent,
  graceMs?: number,
): Promise<boolean> {
  const sending = relays.map((relay) => sendAtPace(pool, relay, event, { timeoutMs: TIMEOUT_MS }));
  const results = await settleAfterFirstSuccess(sending, graceMs);
  const isTaken = results.some(({ status }) => status === 'fulfilled');
  if (isTaken) oweToRelays(event, relays, sending);
  return isTaken;
}
