// Public zaps, as in relay groups.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { ZAP_RECEIPT_KIND, ZAP_REQUEST_KIND } from '#src/core/nostr/kinds.ts';
import { tagNumber, tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { parseRelayEvent } from '#src/core/relay/relay-frames.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { type Sats, wholeSats } from '../amounts.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { onchainZapTxid } from './payment-proofs.ts';
import { tallyZaps } from './tally-zaps.ts';
import type { Zap, ZapTally } from './types.ts';

/** Zap requests by receipt id; `null` if the request isn't genuine. Cached because checking signatures is slow. */
const requests = new BoundedMap<string, NostrEvent | null>(4_096);

interface PaidAuthor {
  /** Of the message. */
  readonly id: string;
  readonly pubkey: string | undefined;
  /** Key of the service through which the author is paid. */
  readonly receiptPubkey: string | undefined;
}

/**
 * Public Lightning zaps (NIP-57). Anyone can write a receipt, so only those signed by the author's service count. The
 * service has other customers too, so the request has to name the author.
 */
export function tallyLightningZaps(
  receipts: readonly Rumor[],
  { id: targetId, pubkey: author, receiptPubkey }: PaidAuthor,
  viewer?: string,
): ZapTally {
  const counted = new Set<string>();
  const zaps = receipts.flatMap((receipt): Zap[] => {
    const { id, kind, pubkey, tags } = receipt;
    if (kind !== ZAP_RECEIPT_KIND || pubkey !== receiptPubkey || counted.has(id)) return [];
    const request = requests.recall(id, () => requestOf(receipt) ?? null);
    if (!request || !tagValues(request.tags, 'e').includes(targetId) || tagValue(request.tags, 'p') !== author)
      return [];
    const { amountMsats, paymentHash = id } = parseBolt11(tagValue(tags, 'bolt11') ?? '');
    const asked = tagNumber(request.tags, 'amount') ?? 0;
    const sats = wholeSats(amountMsats);
    if (sats === 0 || (asked > 0 && asked !== amountMsats) || counted.has(paymentHash)) return [];
    counted.add(id).add(paymentHash);
    return [{ id, pubkey: request.pubkey, sats, comment: request.content, rail: 'lightning' }];
  });
  return tallyZaps(zaps, viewer);
}

/**
 * On-chain zaps, each transaction once. `paidSats` returns what a transaction has really paid the author of the
 * message, or undefined while that is unknown.
 */
export function tallyOnchainZaps(
  events: readonly Rumor[],
  targetId: string,
  paidSats: (zap: Rumor, txid: string) => Sats | undefined,
  viewer?: string,
): ZapTally {
  const counted = new Set<string>();
  const zaps = events.flatMap((event): Zap[] => {
    const txid = onchainZapTxid(event);
    if (!txid || counted.has(txid) || !tagValues(event.tags, 'e').includes(targetId)) return [];
    const sats = paidSats(event, txid);
    if (!sats) return [];
    counted.add(txid);
    return [{ id: event.id, pubkey: event.pubkey, sats, comment: event.content, rail: 'onchain' }];
  });
  return tallyZaps(zaps, viewer);
}

function requestOf({ tags }: Rumor): NostrEvent | undefined {
  const request = parseRelayEvent(parseJsonObject(tagValue(tags, 'description') ?? ''));
  return request?.kind === ZAP_REQUEST_KIND && verifyEvent(request) ? request : undefined;
}
