import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { AdminDevice, userOf } from '../admin-device.fixture.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from './apply-form.ts';
import { applicationRecordId, readApplyRecords } from './apply-records.ts';
import { applicantState } from './applications.ts';
import { findApplyForm } from './find-apply-form.ts';
import { defaultApplyForm } from './parse-apply-form.ts';
import { moveApplyForm } from './move-apply-form.ts';
import { sendApplication, sendToPresentForm } from './send-application.ts';
import { readSentApplications } from './sent-applications.ts';
import type { ApplyForm, ApplyFormKey } from './types.ts';

let device: AdminDevice;
let form: ApplyForm;
/** The key of a former staff member, who can still sign with it. */
let formerKey: ApplyFormKey;

beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
  formerKey = deriveApplyFormKey(device.community.controlRoot!);
  form = defaultApplyForm(device.community.idHex, device.urls);
  device.relays[0].add(await buildApplyFormEvent(form, formerKey));
});
afterEach(() => device.close());

/** The form as found by an applicant, who only has the address from the settings. */
const found = () => {
  const address = { pubkey: formerKey.pk, relays: device.urls };
  return findApplyForm(device.pool, device.community.idHex, address, AbortSignal.timeout(30_000));
};
const present = (): Pubkey => deriveApplyFormKey(device.community.controlRoot!).pk;
/** A change to the form at the well-known address by a former staff member. */
const rewrite = async (changes: Partial<ApplyForm>, aheadSecs = 60) =>
  device.relays[0].add(
    await buildApplyFormEvent({ ...form, ...changes }, formerKey, undefined, nowSeconds() + aheadSecs),
  );

test('a former staff member cannot redirect applicants, even with hundreds of forged events', async () => {
  await device.changeRoot();
  await moveApplyForm(device.pool, device.community, device.user);
  await rewrite({ movedTo: newMember().pubkey, relays: ['wss://elsewhere.example'] });
  const d = `app.ostrel.apply.v1:${device.community.idHex}`;
  const salt = bytesToHex(device.community.ownerSalt);
  const falseSign = (_: unknown, second: number): NostrEvent =>
    finalizeEvent(
      {
        kind: 30_078,
        content: JSON.stringify({ salt, form: newMember().pubkey }),
        tags: [['d', d]],
        created_at: nowSeconds() + second,
      },
      generateSecretKey(),
    );
  for (const event of Array.from({ length: 600 }, falseSign)) for (const relay of device.relays) relay.add(event);

  expect(await found()).toMatchObject({ pubkey: present(), formerPubkeys: [formerKey.pk], descriptor: form });
});

test('until the owner moves the form, it stays at its old address and staff restore it there', async () => {
  const mod = userOf(newMember());
  for (const _ of [1, 2]) {
    await device.changeRoot();
    await moveApplyForm(device.pool, device.community, mod);
  }
  await rewrite({ movedTo: newMember().pubkey, status: 'closed' });
  // The redirect is ignored, since only the owner can redirect applicants.
  expect(await found()).toMatchObject({ pubkey: formerKey.pk, descriptor: { status: 'closed' } });
  await moveApplyForm(device.pool, device.community, mod);
  expect(await found()).toMatchObject({ pubkey: formerKey.pk, descriptor: { ...form, movedTo: present() } });

  await moveApplyForm(device.pool, device.community, device.user);
  expect(await found()).toMatchObject({ pubkey: present(), descriptor: form });
  // Later changes are made at the new address.
  const next = await fetchApplyForm(device.pool, present(), device.urls);
  const key = deriveApplyFormKey(device.community.controlRoot!);
  device.relays[1].add(await buildApplyFormEvent({ ...form, status: 'paused' }, key, next));
  expect((await found())?.descriptor.status).toBe('paused');
});

test('the time-out of fetchApplyForm starts after a relay’s rate limit has passed', async () => {
  const read = (timeoutMs: number) => fetchApplyForm(device.pool, formerKey.pk, device.urls, undefined, timeoutMs);
  for (const relay of device.relays) relay.script({ closeRequests: 'rate-limited: slow down' });
  await expect(read(500)).rejects.toThrow('no relay has answered');
  for (const relay of device.relays) relay.script();
  expect(await read(1_000)).toMatchObject({ descriptor: form });
});

test('an owner’s device without the latest keys does not move the form back', async () => {
  await device.changeRoot();
  const before = device.community;
  await device.changeRoot();
  await moveApplyForm(device.pool, device.community, device.user);
  const events = () => device.relays[0].events.map(({ id }) => id);
  const there = events();
  await moveApplyForm(device.pool, before, device.user);
  expect(events()).toEqual(there);
  expect((await found())?.pubkey).toBe(present());
});

test('an application is sent again to the current form after a former staff member deleted it', async () => {
  const ana = userOf(newMember());
  const record = {
    d: applicationRecordId('a'.repeat(16)),
    content: JSON.stringify({ answers: { why: 'I sail' }, descriptor: 'f' }),
    createdAt: nowSeconds(),
  };
  const place = async () => ({ form: (await found())!, relays: device.urls });
  const stateIn = ({ form: { formerPubkeys, pubkey } }: Awaited<ReturnType<typeof place>>) =>
    applicantState(readSentApplications(ana.pubkey), ana.pubkey, pubkey, formerPubkeys);
  await sendApplication(device.pool, ana, await place(), record);

  await device.changeRoot();
  await moveApplyForm(device.pool, device.community, device.user);
  for (const relay of device.relays)
    for (const { id } of relay.events.filter(({ kind }) => kind === 1059))
      relay.add(finalizeEvent({ kind: 5, content: '', tags: [['e', id]], created_at: nowSeconds() }, formerKey.sk));
  const now = await place();
  await sendToPresentForm(device.pool, ana, now, stateIn(now));
  const { pk: pubkey, sk } = deriveApplyFormKey(device.community.controlRoot!);
  const readers = [{ pubkey, signer: new SecretKeySigner(sk) }];
  const read = () => readApplyRecords(device.pool, { memo: new Map(), readers, relays: device.urls });
  expect(await read()).toMatchObject([{ ...record, sender: ana.pubkey }]);
  // It is only sent once.
  await sendToPresentForm(device.pool, ana, now, stateIn(now));
  expect(await read()).toHaveLength(1);
});
