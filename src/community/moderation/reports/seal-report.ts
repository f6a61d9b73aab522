// Reports in an encrypted community. Gift-wrapped like private messages (NIP-59), so that relays see neither the
// reporter nor the reported user. Only holders of the community's control key can decrypt them.
import { nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { GIFT_WRAP_KIND, SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { list, number, object, parseJsonObject, text, valueOf, where } from '#src/core/shapes.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { canSeal, giftWrapFor, sealFor } from '#src/accounts/signers/gift-wrap.ts';
import { REPORT_KIND, reportTagsFor, type Report } from '#src/chat/timeline/panels/report/report.ts';

const NO_NIP44 = messageDescriptor({
  id: 'tavrineReport.noNip44',
  defaultMessage: "Your way of signing in can't send reports, since it can't encrypt.",
});

/** Unsigned, so that a leaked report doesn't prove who wrote it. */
export interface ReportRumor extends EventTemplate {
  readonly pubkey: string;
}

export interface OpenedReport {
  readonly wrapId: string;
  readonly reporter: Pubkey;
  readonly rumor: ReportRumor;
}

export async function wrapReport(
  { comment, reason, target }: Report,
  controlPk: Pubkey,
  { pubkey, signer }: { readonly pubkey: Pubkey; readonly signer: Signer },
): Promise<NostrEvent> {
  if (!canSeal(signer)) throw new Error(translate(NO_NIP44));
  const rumor: ReportRumor = {
    kind: REPORT_KIND,
    content: comment,
    tags: reportTagsFor(target, reason),
    created_at: nowSeconds(),
    pubkey,
  };
  return giftWrapFor(controlPk, await sealFor(controlPk, rumor, signer), { tags: [['k', String(REPORT_KIND)]] });
}

const EVENT = { pubkey: where(text, isHex64), content: text, tags: list(list(text)), created_at: number };
const SEAL = object({ ...EVENT, kind: where(number, (kind) => kind === SEAL_KIND), id: text, sig: text });
const RUMOR = object({ ...EVENT, kind: where(number, (kind) => kind === REPORT_KIND) });

/** Decrypts a report for moderators. `undefined` if it is invalid, since anyone can write to the control address. */
export function openTavrineReport(wrap: NostrEvent, controlKey: Uint8Array): OpenedReport | undefined {
  if (wrap.kind !== GIFT_WRAP_KIND) return undefined;
  const open = (author: string, content: string) =>
    parseJsonObject(decryptNip44(getConversationKey(controlKey, author), content));
  try {
    const seal = valueOf(SEAL, open(wrap.pubkey, wrap.content));
    if (!seal || !verifyEvent(seal as NostrEvent)) return undefined;
    const rumor = valueOf(RUMOR, open(seal.pubkey, seal.content));
    // The sender must be the author.
    if (rumor?.pubkey !== seal.pubkey) return undefined;
    return { wrapId: wrap.id, reporter: seal.pubkey as Pubkey, rumor };
  } catch {
    return undefined; // Encrypted for another key.
  }
}
