import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  APPLY_TEXTS,
  applicationRecordId,
  buildApplyRumor,
  giftWrapApplyPayload,
  noteOpenedRecord,
} from './apply-records.ts';
import { keepSentApplications, readSentApplications } from './sent-applications.ts';
import type { ApplicantState, OpenedRecord, PublishedApplyForm } from './types.ts';

/** Where a form and what belongs to it travels. */
export interface FormPlace {
  readonly form: PublishedApplyForm;
  readonly relays: readonly string[];
}

/** Seals an application for the staff, and a copy for the person's other devices. */
export async function sendApplication(
  pool: Pick<RelayPool, 'relay'>,
  { pubkey: me, signer }: SignedInUser,
  { form, relays }: FormPlace,
  { content, createdAt, d }: Pick<OpenedRecord, 'content' | 'createdAt' | 'd'>,
): Promise<void> {
  const rumor = buildApplyRumor(me, d, parseJsonObject(content) ?? {}, createdAt);
  const send = async (recipient: typeof me, powBits?: number) => {
    const wrap = await giftWrapApplyPayload(rumor, recipient, signer, powBits);
    await publishToAnyRelay(pool, relays, wrap, translate(APPLY_TEXTS.sendFailed));
  };
  await send(form.pubkey, form.descriptor.pow);
  const record = { sender: me, d, content, createdAt, reader: form.pubkey };
  noteOpenedRecord(decryptMemo, me, rumor.id, record); // Storage can be full.
  keepSentApplications(me, [record]);
  // This device knows already.
  await send(me).catch(() => {});
}

/**
 * Brings an application that waits for its answer to where the form is now. Whoever has a former key can have deleted what was
 * sent there, and those who have joined the staff since then can't read it.
 */
export async function sendToPresentForm(
  pool: Pick<RelayPool, 'relay'>,
  user: SignedInUser,
  place: FormPlace,
  state: ApplicantState,
): Promise<void> {
  if (state.kind !== 'pending') return;
  const { createdAt, id } = state.application;
  const sent = readSentApplications(user.pubkey).find(
    (record) => record.d === applicationRecordId(id) && record.createdAt === createdAt,
  );
  if (sent?.reader && place.form.formerPubkeys?.includes(sent.reader)) await sendApplication(pool, user, place, sent);
}
