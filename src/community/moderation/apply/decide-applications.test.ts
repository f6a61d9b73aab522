import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { sendOutbox } from '#src/core/publish/send-outbox.ts';
import { AdminDevice, userOf } from '#src/community/admin/admin-device.fixture.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from '#src/community/admin/apply/apply-form.ts';
import {
  applicationRecordId,
  buildApplyRumor,
  decisionRecordId,
  fetchApplyWraps,
  giftWrapApplyPayload,
  openOnce,
  powBitsOf,
  REVIEW_ID,
} from '#src/community/admin/apply/apply-records.ts';
import { applicantState } from '#src/community/admin/apply/applications.ts';
import {
  applicationTab,
  buildApplicationQueue,
  duplicateAnswerGroups,
} from '#src/community/admin/apply/application-queue.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import { applyFormKeysOf, moveApplyForm } from '#src/community/admin/apply/move-apply-form.ts';
import { findInvite } from '#src/community/admin/apply/use-invite-after-approval.ts';
import { sendDirectInvite } from '#src/community/admin/invites/send-direct-invite.ts';
import { setStaffTier } from '#src/community/admin/roles/edits/member-roles.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import {
  approveApplication,
  claimApplication,
  markApplicationsAsSpam,
  rejectApplication,
  type ReviewAccess,
} from './decide-applications.ts';

const POW = 4;
let device: AdminDevice;
let access: ReviewAccess;

beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
  const formKey = deriveApplyFormKey(device.community.controlRoot!);
  const form = { ...defaultApplyForm(device.community.idHex, device.urls), pow: POW, retryAfterDays: null };
  await device.pool.relay(device.urls[0]!).event(await buildApplyFormEvent(form, formKey));
  access = { ...device.access(), formKey, form: (await fetchApplyForm(device.pool, formKey.pk, device.urls))! };
});
afterEach(() => device.close());

async function send(from: FixtureMember, to: Pubkey, d: string, payload: object, at = nowSeconds()): Promise<void> {
  const rumor = buildApplyRumor(from.pubkey, d, payload, at);
  const wrap = await giftWrapApplyPayload(rumor, to, userOf(from).signer, POW);
  expect(powBitsOf(wrap)).toBeGreaterThanOrEqual(POW);
  await device.pool.relay(device.urls[0]!).event(wrap);
}

const idOf = (letter: string) => letter.repeat(16);
const apply = (who: FixtureMember, letter: string, answer: string, more: object = {}, at?: number) =>
  send(
    who,
    access.formKey.pk,
    applicationRecordId(idOf(letter)),
    { answers: { q: answer }, descriptor: 'x', ...more },
    at,
  );

const read = async (reader: Pubkey, sk: Uint8Array) =>
  openOnce(new Map(), reader, new SecretKeySigner(sk), await fetchApplyWraps(device.pool, [reader], device.urls, 100));
const readQueue = async () =>
  buildApplicationQueue(await read(access.formKey.pk, access.formKey.sk), (by) => by === device.owner.pubkey);
/** The applicant's own copy lies on their device. */
async function stateOf({ pubkey, sk }: FixtureMember, letter: string) {
  const own = { sender: pubkey, d: applicationRecordId(idOf(letter)), createdAt: 1 };
  const content = JSON.stringify({ answers: {}, descriptor: 'x' });
  return applicantState([{ ...own, content }, ...(await read(pubkey, sk))], pubkey, access.formKey.pk);
}

test('only staff answer an application, and only in the name of the form', async () => {
  const [ana, bo, stranger] = [newMember(), newMember(), newMember()];
  await apply(ana, 'a', 'I sail');
  await apply(bo, 'b', 'I sell sails');
  const approval = { verdict: 'approve', inviter: stranger.pubkey };
  await send(stranger, ana.pubkey, decisionRecordId(idOf('a')), approval);
  const targets = [{ applicant: ana.pubkey, id: idOf('a') }];
  await send(stranger, access.formKey.pk, REVIEW_ID, { type: 'decision', verdict: 'spam', targets });
  expect((await readQueue()).map(applicationTab)).toEqual(['new', 'new']);
  expect((await stateOf(ana, 'a')).kind).toBe('pending');

  const entryOf = async (who: FixtureMember) => (await readQueue()).find(({ applicant }) => applicant === who.pubkey)!;
  await claimApplication(access, await entryOf(ana));
  expect(applicationTab(await entryOf(ana))).toBe('claimed');
  const wanted = { communityId: device.community.idHex, inviter: device.owner.pubkey };
  const findAnas = () => findInvite(device.pool, userOf(ana), { ...wanted, signal: AbortSignal.timeout(9_000) });
  await sendDirectInvite({ ...access, user: userOf(stranger) }, { recipientPubkey: ana.pubkey });
  expect(await findAnas()).toBeUndefined();
  await approveApplication(access, await entryOf(ana));
  expect(await findAnas()).toMatchObject({ label: 'application' });
  expect(await stateOf(ana, 'a')).toMatchObject({
    kind: 'approved',
    decision: { content: { inviter: device.owner.pubkey } },
  });
  await rejectApplication(access, { entry: await entryOf(bo), reason: 'rules', comment: ` ${'x'.repeat(600)}` });
  const decision = { verdict: 'reject', reason: 'rules', retryAfter: null, comment: 'x'.repeat(500) };
  expect(await stateOf(bo, 'b')).toMatchObject({ kind: 'rejected', decision: { content: decision } });
  expect((await entryOf(bo)).decision).toMatchObject({ ...decision, by: device.owner.pubkey });
});

test('who answers what another of the staff has just settled changes nothing, unless they have seen that', async () => {
  const [ana, mod] = [newMember(), newMember()];
  await setStaffTier(device.access(), { member: mod.pubkey, tier: 'admin' });
  await apply(ana, 'a', 'I sail');
  const [open] = await readQueue();
  const refusal = { entry: open!, reason: 'rules', comment: '' } as const;
  await rejectApplication({ ...access, user: userOf(mod) }, refusal);
  await approveApplication(access, open!);
  await rejectApplication(access, { ...refusal, reason: 'short' });
  expect(await stateOf(ana, 'a')).toMatchObject({ kind: 'rejected', decision: { content: { reason: 'rules' } } });
  expect(await read(ana.pubkey, ana.sk)).toHaveLength(1);

  const [settled] = buildApplicationQueue(await read(access.formKey.pk, access.formKey.sk), () => true);
  expect([settled!.decision?.by, settled!.revisions]).toEqual([mod.pubkey, []]);
  await approveApplication(access, settled!);
  expect((await stateOf(ana, 'a')).kind).toBe('approved');
});

test('an answer that no relay takes is sent later, as the staff have settled the application', async () => {
  const ana = newMember();
  await apply(ana, 'a', 'I sail');
  const [entry] = await readQueue();
  const isAnswer = ({ tags }: NostrEvent) => tags.some(([name, value]) => name === 'p' && value === ana.pubkey);
  const refuseEvents = (event: NostrEvent) => (isAnswer(event) ? 'error: full' : undefined);
  for (const relay of device.relays) relay.script({ refuseEvents });
  await expect(rejectApplication(access, { entry: entry!, reason: 'rules', comment: '' })).rejects.toThrow();
  expect([applicationTab((await readQueue())[0]!), (await stateOf(ana, 'a')).kind]).toEqual(['decided', 'pending']);

  for (const relay of device.relays) relay.script();
  await sendOutbox(device.pool, 5_000, AbortSignal.timeout(9_000));
  expect([(await stateOf(ana, 'a')).kind, await listOutbox()]).toEqual(['rejected', []]);
});

test('who comes back too early, or sends what others have sent, stands out', async () => {
  const [ana, bo, cy] = [newMember(), newMember(), newMember()];
  const now = nowSeconds();
  await apply(ana, 'a', 'Let me in, please!', {}, now - 9);
  await markApplicationsAsSpam(access, await readQueue());
  await apply(ana, 'b', 'Let me in -- PLEASE', {}, now - 5);
  await apply(bo, 'c', 'let me in please', {}, now - 3);
  await apply(cy, 'd', 'I changed my mind', {}, now - 2);
  await apply(cy, 'd', 'I changed my mind', { withdrawn: true }, now - 1);

  const queue = await readQueue();
  expect(queue.map((entry) => [entry.id, applicationTab(entry), entry.history.length])).toEqual([
    [idOf('c'), 'new', 0],
    [idOf('b'), 'spam', 1],
  ]);
  expect(duplicateAnswerGroups(queue).get(bo.pubkey)).toEqual([ana.pubkey]);
});

test('what a signer does not open at the moment is opened at the next look', async () => {
  await apply(newMember(), 'a', 'I sail');
  const { pk, sk } = access.formKey;
  const wraps = await fetchApplyWraps(device.pool, [pk], device.urls, 100);
  const signer = new SecretKeySigner(sk);
  const away = { nip44: { ...signer.nip44, decrypt: () => Promise.reject(new Error('timed out')) } };
  const memo = new Map<string, unknown>();
  expect(await openOnce(memo, pk, away, wraps)).toEqual([]);
  expect(await openOnce(memo, pk, signer, wraps)).toHaveLength(1);
});

test('the form moves when the keys of the community change, and all older links lead to it', async () => {
  const links = [access.formKey.pk];
  for (const epoch of [1, 2]) {
    if (epoch === 2) {
      // Somebody who was staff once, and can still sign with the first key.
      const forged = { ...access.form.descriptor, status: 'closed' } as const;
      const later = await buildApplyFormEvent(forged, access.formKey, { createdAt: nowSeconds() + 60 });
      await device.pool.relay(device.urls[0]!).event(later);
    }
    const { community } = device;
    const controlRoot = randomKey32();
    const { pk: controlPk } = deriveControlSignerKey(controlRoot, community.id, epoch);
    const root = { epoch: BigInt(epoch), key: randomKey32(), controlPk, controlRoot, refounder: device.owner.pubkey };
    const current = joinMaterialFromCommunity(withNewRoot(community, root, nowSeconds()), { relays: device.urls });
    await device.changeList({ type: 'refresh-current', current });
    await moveApplyForm(device.pool, device.community);
    links.push(deriveApplyFormKey(controlRoot).pk);
  }
  expect(applyFormKeysOf(device.community).map(({ pk }) => pk)).toEqual(links.toReversed());
  for (const link of links) {
    const form = await fetchApplyForm(device.pool, link, device.urls, undefined, 1);
    expect(form).toMatchObject({ pubkey: links.at(-1), descriptor: { ...access.form.descriptor, status: 'open' } });
  }

  // Somebody who was sent away turns a link elsewhere. The next look of the staff mends it, and changes nothing else.
  const present = await fetchApplyForm(device.pool, links[2]!, device.urls);
  const elsewhere = { ...access.form.descriptor, movedTo: newMember().pubkey };
  const forged = await buildApplyFormEvent(elsewhere, access.formKey, { createdAt: nowSeconds() + 120 });
  await device.pool.relay(device.urls[0]!).event(forged);
  await moveApplyForm(device.pool, device.community);
  expect(await fetchApplyForm(device.pool, links[0]!, device.urls)).toMatchObject({ ...present });
});
