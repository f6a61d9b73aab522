import type { Rumor } from '#src/core/contracts/events.ts';
import { ZAP_RECEIPT_KIND } from '#src/core/nostr/kinds.ts';
import { list, object, parseJsonObject, text, valueOf } from '#src/core/shapes.ts';
import { tagNumber, tagValue } from '#src/core/nostr/tags.ts';
import { satsOf, wholeSats } from '#src/wallet/amounts.ts';
import { parseBolt11 } from '#src/wallet/lightning/parse-bolt11.ts';

const zapRequest = object({ content: text, tags: list(list(text)) });

/** The amount and comment of a zap. The amount is zero if the invoice and the request contradict each other. */
export function readZap({ kind, tags, content }: Pick<Rumor, 'kind' | 'tags' | 'content'>) {
  if (kind !== ZAP_RECEIPT_KIND) return { sats: satsOf(tagNumber(tags, 'amount') ?? 0), comment: content.trim() };
  const request = valueOf(zapRequest, parseJsonObject(tagValue(tags, 'description') ?? ''));
  if (!request) return { sats: satsOf(0), comment: '' };
  const { amountMsats } = parseBolt11(tagValue(tags, 'bolt11') ?? '');
  const asked = tagNumber(request.tags, 'amount') ?? amountMsats;
  return { sats: asked === amountMsats ? wholeSats(amountMsats) : satsOf(0), comment: request.content.trim() };
}
