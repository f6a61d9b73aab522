import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { publishToAllRelays } from '#src/core/publish/publish-to-all-relays.ts';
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

/** A form and the relays for its applications. */
export interface FormPlace {
  readonly form: PublishedApplyForm;
  readonly relays: readonly string[];
}

/** Encrypts an application for the staff, and a copy for the applicant's other devices. */
export async function sendApplication(
  pool: Pick<RelayPool, 'relay'>,
  { pubkey: me, signer }: SignedInUser,
  { form, relays }: FormPlace,
  { content, createdAt, d }: Pick<OpenedRecord, 'content' | 'createdAt' | 'd'>,
): Promise<void> {
  const rumor = buildApplyRumor(me, d, parseJsonObject(content) ?? {}, createdAt);
  const send = async (recipient: typeof me, powBits?: number) => {
    const wrap = await giftWrapApplyPayload(rumor, recipient, signer, powBits);
    await publishToAllRelays(pool, relays, wrap, translate(APPLY_TEXTS.sendFailed));
  };
  await send(form.pubkey, form.descriptor.pow);
  const record = { sender: me, d, content, createdAt, reader: form.pubkey };
  noteOpenedRecord(decryptMemo, me, rumor.id, record); // Storing it may fail.
  keepSentApplications(me, [record]);
  // This device already has it.
  await send(me).catch(() => {});
}

/**
 * Sends a pending application again after the form has moved. Holders of a former key can have the original deleted,
 * and newer staff can't decrypt it.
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
