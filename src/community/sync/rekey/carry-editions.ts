// Carries a community's entries over to the address of a new root, where only entries carried over by its founder
// count. They keep their authors' signatures.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { giveWay, mapAbreast, mapInSlices } from '#src/core/relay/in-slices.ts';
import { eventIdMatches, loadSignatureEngine, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { rewrapPlainSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, ControlEdition, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { getCachedSeal } from '../store/seal-cache.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { sendNewWrap } from './kept-wraps.ts';
import { sendToRelays } from './send-key-rumor.ts';

type Pool = Pick<RelayPool, 'relay'>;

const TEXTS = messageDescriptorMap({
  missingHistory: {
    id: 'useRekey.missingHistory',
    defaultMessage:
      "Part of this community's history is missing on this device, so its keys can't change yet. Nothing was lost. Try again in a moment.",
  },
  noRelayAcceptedState: {
    id: 'useRekey.noRelayAcceptedState',
    defaultMessage: 'No relay accepted the community under its new keys. Nothing was lost. Try again.',
  },
});

const SENT_ABREAST = 16;
/**
 * Relays return a few hundred events at a time. If more had the same timestamp, some could never be read. With few, there
 * is little to read twice: each page begins with the last second of the one before.
 */
export const DATED_ALIKE = 20;
/** Avoids waiting for slow relays with every entry. */
const GRACE_MS = 200;
const RELAY_PAGE = 500;
const RELAY_TIMEOUT_MS = 15_000;

/**
 * Carries the entries over from the old root to the new one. Rejects if any of them can't be; at that point, no member
 * has moved yet.
 */
export async function carryEditions(
  pool: Pool,
  prior: Community,
  next: Community,
  editions: readonly ControlEdition[],
  onProgress: (done: number) => void,
  sendWrap = sendNewWrap,
): Promise<void> {
  const seals = await collectSeals(pool, prior, editions);
  const target = currentControlStreamKey(next);
  registerStreamAuthKeys([target], next.relays);
  let done = 0;
  const nowSecs = nowSeconds();
  const rows = await mapAbreast(seals, SENT_ABREAST, async (seal, index): Promise<OpenedRumorRow> => {
    const make = () => rewrapPlainSeal(seal, target, nowSecs - Math.floor(index / DATED_ALIKE));
    const wrap = await sendWrap(editions[index]!.opened.rumorId, make, async (made) => {
      await giveWay();
      return sendToRelays(pool, next.relays, made, GRACE_MS);
    });
    if (!wrap) throw new Error(translate(TEXTS.noRelayAcceptedState));
    onProgress(++done);
    return openStreamWrap(wrap, target).finish();
  });
  // Stored directly, so that this device needn't read them back.
  await ingestPlaneRumors(next.idHex, rows, 'control');
}

async function collectSeals(pool: Pool, prior: Community, editions: readonly ControlEdition[]): Promise<NostrEvent[]> {
  await loadSignatureEngine();
  const kept = await Promise.all(editions.map(({ opened }) => getCachedSeal(prior.idHex, opened.rumorId)));
  // Stored seals are only identified by their id, so the signature has to be verified. Others would reject an invalid
  // one.
  const isGood = await mapInSlices(kept, (seal) => seal !== undefined && hasOwnSignature(seal));
  const missing = new Set(editions.filter((_, index) => !isGood[index]).map(({ opened }) => opened.rumorId));
  const fetched = missing.size > 0 ? await fetchSeals(pool, prior, missing) : new Map<EventId, NostrEvent>();
  return editions.map(({ opened }, index) => {
    const seal = isGood[index] ? kept[index] : fetched.get(opened.rumorId);
    if (!seal) throw new Error(translate(TEXTS.missingHistory));
    return seal;
  });
}

const hasOwnSignature = (seal: NostrEvent): boolean => eventIdMatches(seal) && signatureEngine().verify(seal);

/** Looks for valid copies of these entries on all relays. */
async function fetchSeals(
  pool: Pool,
  prior: Community,
  wanted: ReadonlySet<EventId>,
): Promise<ReadonlyMap<EventId, NostrEvent>> {
  const seals = new Map<EventId, NostrEvent>();
  const key = currentControlStreamKey(prior);
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const readRelay = async (relay: string) => {
    registerStreamAuthKeys([key], [relay]);
    await waitForStreamAuth(relay, () => [key]);
    for (let until: number | undefined; ;) {
      const filter = { kinds: [STREAM_WRAP_KIND], authors: [key.pk], limit: RELAY_PAGE, ...(until && { until }) };
      const wraps = await pool.relay(relay).query([filter], { signal });
      await mapInSlices(wraps, (wrap) => {
        try {
          const { finish, seal } = openStreamWrap(wrap, key);
          const { rumorId } = finish();
          if (wanted.has(rumorId) && !seals.has(rumorId) && hasOwnSignature(seal)) seals.set(rumorId, seal);
        } catch {
          // Not an entry of this community.
        }
      });
      const oldest = Math.min(...wraps.map(({ created_at }) => created_at));
      // Some relays return less than requested.
      if (wraps.length === 0 || seals.size === wanted.size || oldest === until) return;
      until = oldest;
    }
  };
  await Promise.allSettled(prior.relays.map(readRelay));
  return seals;
}
