// Applications and what staff say of them travel sealed (NIP-59): relays see neither who applies nor what is answered.
import { hexToBytes } from '@noble/hashes/utils.js';
import { countLeadingZeroBits } from '#src/accounts/signers/proof-of-work.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealDirectInvite, unwrapDirectInvite, wrapSealFor } from '#src/community/protocol/invites/direct-invite.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { APPLY_KIND, NO_ANSWER, withinTime } from './apply-form.ts';
import type { OpenedRecord } from './types.ts';

export const APPLY_TEXTS = messageDescriptorMap({
  notReady: { id: 'apply.notReady', defaultMessage: 'Not ready yet. Try again.' },
  noNip44: { id: 'apply.noNip44', defaultMessage: "This signer can't encrypt (NIP-44)." },
  sendFailed: { id: 'apply.sendFailed', defaultMessage: "Couldn't send. Check your connection." },
});

const APPLICATION = 'app.ostrel.application.v1:';
const DECISION = 'app.ostrel.decision.v1:';
export const REVIEW_ID = 'app.ostrel.review.v1';
const APPLICATION_ID = /^[0-9a-f]{16,64}$/;

export const applicationRecordId = (applicationId: string): string => APPLICATION + applicationId;
export const decisionRecordId = (applicationId: string): string => DECISION + applicationId;
/** Which application a record is, or decides; nothing for any other. */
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

/** Nothing for what was not sealed for this reader, or by another than its author. Fails when the signer is away. */
async function unwrapApplyPayload(
  wrap: NostrEvent,
  reader: Pubkey,
  signer: Pick<Signer, 'nip44'>,
): Promise<OpenedRecord | undefined> {
  const opened = await unwrapDirectInvite(wrap, reader, signer);
  const d = opened?.rumor.tags.find(([name]) => name === 'd')?.[1];
  if (!opened || opened.rumor.kind !== APPLY_KIND || d === undefined) return undefined;
  const { content, created_at: createdAt } = opened.rumor;
  return { sender: opened.sender, d, content, createdAt };
}

/** The work in an event whose id has been checked. */
export const powBitsOf = ({ id }: Pick<NostrEvent, 'id'>): number => countLeadingZeroBits(hexToBytes(id));

/** All that the relays have for these readers, still closed. Fails when none has answered. */
export async function fetchApplyWraps(
  pool: ReadingPool,
  readers: readonly Pubkey[],
  relays: readonly string[],
  limit: number,
  signal?: AbortSignal,
): Promise<readonly NostrEvent[]> {
  const filter: NostrFilter = { kinds: [STREAM_WRAP_KIND], '#p': readers, '#k': [String(APPLY_KIND)], limit };
  const { answered, events } = await queryRelaySet(pool, relays, [filter], withinTime(signal));
  if (answered.length === 0) throw new Error(NO_ANSWER);
  return events;
}

/** Under which a memo has the records of a reader. */
export const memoPrefix = (reader: Pubkey): string => `${reader}:`;

/** Opens each wrap once for as long as `memo` lives: a signer may ask the person for every one. */
export async function openOnce(
  memo: Map<string, unknown>,
  reader: Pubkey,
  signer: Pick<Signer, 'nip44'>,
  wraps: readonly NostrEvent[],
): Promise<OpenedRecord[]> {
  const records: OpenedRecord[] = [];
  let isAway = false;
  for (const wrap of wraps) {
    const key = memoPrefix(reader) + wrap.id;
    await giveWay();
    if (!isAway && !memo.has(key)) {
      try {
        memo.set(key, (await unwrapApplyPayload(wrap, reader, signer)) ?? null);
      } catch {
        isAway = true; // The next look asks the signer again.
      }
    }
    const record = memo.get(key) as OpenedRecord | null | undefined;
    if (record) records.push(record);
  }
  return records;
}
