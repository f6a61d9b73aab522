import { BoundedMap } from '#src/core/bounded-map.ts';
import { ZAP_RECEIPT_KIND } from '#src/core/nostr/kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { tagNumber } from '#src/core/nostr/tags.ts';
import { parseMsats, satsOf, wholeSats } from '#src/wallet/amounts.ts';
import type { Zap } from '#src/wallet/zaps/types.ts';
import { onchainZapTxid, verifyPrivateZapReceipt } from '#src/wallet/zaps/payment-proofs.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatRow } from './types.ts';

/** By rumor id; `null` for a receipt without proof. Cached, because decoding an invoice is slow. */
const paymentHashes = new BoundedMap<string, string | null>(8_192);

/**
 * By message. Proofs can be copied and transactions are public, so each payment counts once per author. That way, a
 * copy doesn't take the credit from the real payer.
 */
export function foldZaps(
  rows: readonly ChatRow[],
  mayComment: (row: ChatRow) => boolean = () => true,
): Map<string, Zap[]> {
  const paid = new Set<string>();
  const byTarget = new Map<string, Zap[]>();
  for (const row of rows) {
    const isLightning = row.kind === ZAP_RECEIPT_KIND;
    const target = firstETagId(row);
    const payment = isLightning
      ? paymentHashes.recall(row.rumorId, () => verifyPrivateZapReceipt(row) ?? null)
      : onchainZapTxid(row);
    const name = `${payment}:${row.author}`;
    if (!target || !payment || paid.has(name)) continue;
    paid.add(name);
    const amount = tagNumber(row.tags, 'amount') ?? 0;
    const zap: Zap = {
      id: row.rumorId,
      pubkey: row.author,
      sats: isLightning ? wholeSats(parseMsats(amount)) : satsOf(amount),
      comment: row.content && mayComment(row) ? row.content : '',
      ...(isLightning ? { rail: 'lightning' } : { rail: 'onchain', txid: payment }),
    };
    appendTo(byTarget, target, zap);
  }
  return byTarget;
}
