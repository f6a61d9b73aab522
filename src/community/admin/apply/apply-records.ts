// Applications and decisions are gift-wrapped (NIP-59), so relays learn neither who applies nor what the answer is.
import { hexToBytes } from '@noble/hashes/utils.js';
import { countLeadingZeroBits } from '#src/accounts/signers/leading-zero-bits.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealDirectInvite, unwrapDirectInvite, wrapSealFor } from '#src/community/protocol/invites/direct-invite.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { type MailSearch, readMail } from '#src/community/sync/mail/read-mail.ts';
import { APPLY_KIND } from './apply-form.ts';
import type { OpenedRecord } from './types.ts';

export const APPLY_TEXTS = messageDescriptorMap({
  notReady: { id: 'apply.notReady', defaultMessage: 'Not ready yet. Try again.' },
  noNip44: { id: 'apply.noNip44', defaultMessage: "Your way of signing in can't encrypt, so you can't apply with it." },
  sendFailed: { id: 'apply.sendFailed', defaultMessage: "Couldn't send. Check your connection." },
});

const APPLICATION = 'app.ostrel.application.v1:';
const DECISION = 'app.ostrel.decision.v1:';
export const REVIEW_ID = 'app.ostrel.review.v1';
const APPLICATION_ID = /^[0-9a-f]{16,64}$/;

export const applicationRecordId = (applicationId: string): string => APPLICATION + applicationId;
export const decisionRecordId = (applicationId: string): string => DECISION + applicationId;
/** The id of the application that a record contains or decides; `undefined` for other records. */
export const applicationIdOf = (d: string): string | undefined => idBehind(APPLICATION, d);
export const decidedIdOf = (d: string): string | undefined => idBehind(DECISION, d);

function idBehind(prefix: string, d: string): string | undefined {
  const id = d.slice(prefix.length);
  return d.startsWith(prefix) && APPLICATION_ID.test(id) ? id : undefined;
}

export const buildApplyRumor = (
  author: Pubkey,
  d: string,
  payload: object,
  createdAtSecs = nowSeconds(),
): StreamRumor =>
  buildStreamRumor({
    kind: APPLY_KIND,
    content: JSON.stringify(payload),
    tags: [['d', d]],
    pubkey: author,
    createdAtSecs,
  });

export async function giftWrapApplyPayload(
  rumor: StreamRumor,
  recipient: Pubkey,
  signer: Signer,
  powBits = 0,
): Promise<NostrEvent> {
  if (!signer.nip44) throw new Error(translate(APPLY_TEXTS.noNip44));
  return wrapSealFor(await sealDirectInvite(rumor, recipient, signer), recipient, { kind: APPLY_KIND, powBits });
}

/**
 * Resolves to `undefined` if the wrap wasn't encrypted for this reader or not signed by its author. Rejects if the
 * signer isn't available.
 */
async function unwrapApplyPayload(
  wrap: NostrEvent,
  reader: Pubkey,
  signer: Pick<Signer, 'nip44'>,
): Promise<OpenedRecord | undefined> {
  const opened = await unwrapDirectInvite(wrap, reader, signer);
  const d = opened?.rumor.tags.find(([name]) => name === 'd')?.[1];
  if (!opened || opened.rumor.kind !== APPLY_KIND || d === undefined) return undefined;
  const { content, created_at: createdAt } = opened.rumor;
  return { sender: opened.sender, d, content, createdAt, reader };
}

/** Proof of work of an event whose id has been verified. */
export const powBitsOf = ({ id }: Pick<NostrEvent, 'id'>): number => countLeadingZeroBits(hexToBytes(id));

export interface ApplyReader {
  readonly pubkey: Pubkey;
  readonly signer: Pick<Signer, 'nip44'>;
}

interface RecordSearch extends Pick<MailSearch, 'beforeRelay' | 'memo' | 'relays' | 'signal' | 'timeoutMs'> {
  readonly readers: readonly ApplyReader[];
  /** Wraps with less proof of work aren't decrypted, so spam without it costs nothing. */
  readonly powBits?: number;
}

/**
 * All records for these readers, including those read earlier. Each wrap is decrypted once for as long as `memo`
 * exists, because a signer may prompt the user for each. Rejects if no relay answered.
 */
export async function readApplyRecords(
  pool: Pick<RelayPool, 'relay'>,
  { powBits = 0, readers, ...search }: RecordSearch,
): Promise<readonly OpenedRecord[]> {
  const { memo } = search;
  const take = async (wraps: readonly NostrEvent[], reader: Pubkey) => {
    const { signer } = readers.find(({ pubkey }) => pubkey === reader)!;
    for (const wrap of wraps) {
      const key = memoPrefix(reader) + wrap.id;
      if (memo.has(key) || powBitsOf(wrap) < powBits) continue;
      await giveWay();
      // Throws if the signer isn't available; the next poll tries again.
      memo.set(key, (await unwrapApplyPayload(wrap, reader, signer)) ?? null);
    }
  };
  const pubkeys = readers.map(({ pubkey }) => pubkey);
  const purpose = `applications with ${powBits} bits`;
  await readMail(pool, { ...search, readers: pubkeys, kind: APPLY_KIND, purpose, take });
  return pubkeys.flatMap((reader) => openedRecords(memo, reader, powBits));
}

/** Prefix of a reader's records in a memo. */
const memoPrefix = (reader: Pubkey): string => `${reader}:`;

/** The records that this page has decrypted for a reader. */
export function openedRecords(memo: ReadonlyMap<string, unknown>, reader: Pubkey, powBits = 0): OpenedRecord[] {
  const prefix = memoPrefix(reader);
  return [...memo].flatMap(([key, record]) =>
    record && key.startsWith(prefix) && powBitsOf({ id: key.slice(prefix.length) as EventId }) >= powBits
      ? (record as OpenedRecord)
      : [],
  );
}

/** Adds a record written on this device, so that it needn't be decrypted. */
export const noteOpenedRecord = (memo: Map<string, unknown>, reader: Pubkey, id: EventId, record: OpenedRecord): void =>
  void memo.set(memoPrefix(reader) + id, record);
