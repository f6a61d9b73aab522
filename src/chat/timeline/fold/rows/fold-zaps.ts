import { boundedMemo } from '#src/community/protocol/writers/bounded-memo.ts';
import { ZAP_RECEIPT_KIND } from '#src/community/protocol/kinds.ts';
import { appendTo } from '../append-to.ts';
import { tagNumber } from '../tags.ts';
import type { Zap } from '../types.ts';
import { onchainZapTxid, verifyPrivateZapReceipt } from '../zaps/payment-proofs.ts';
import { firstETagId } from './message-references.ts';
import type { ChatRow } from './types.ts';

/** By rumor, `null` for a receipt without proof: reading an invoice is slow. */
const paymentHashes = boundedMemo<string | null>(8_192);

/** By message. Of several that show the same payment, the first one in these rows counts. */
export function foldZaps(rows: readonly ChatRow[]): Map<string, Zap[]> {
  const paid = new Set<string>();
  const byTarget = new Map<string, Zap[]>();
  for (const row of rows) {
    const isLightning = row.kind === ZAP_RECEIPT_KIND;
    const target = firstETagId(row);
    const payment = isLightning
      ? paymentHashes.recall(row.rumorId, () => verifyPrivateZapReceipt(row) ?? null)
      : onchainZapTxid(row);
    if (!target || !payment || paid.has(payment)) continue;
    paid.add(payment);
    const amount = tagNumber(row.tags, 'amount') ?? 0;
    const zap: Zap = {
      id: row.rumorId,
      pubkey: row.author,
      sats: isLightning ? Math.floor(amount / 1000) : amount,
      comment: row.content,
      rail: isLightning ? 'lightning' : 'onchain',
    };
    appendTo(byTarget, target, zap);
  }
  return byTarget;
}
