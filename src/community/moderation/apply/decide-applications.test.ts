import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { sendOutbox } from '#src/core/publish/send-outbox.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { AdminDevice, userOf } from '#src/community/admin/admin-device.fixture.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from '#src/community/admin/apply/apply-form.ts';
import {
  applicationRecordId,
  buildApplyRumor,
  decisionRecordId,
  giftWrapApplyPayload,
  powBitsOf,
  readApplyRecords,
  REVIEW_ID,
} from '#src/community/admin/apply/apply-records.ts';
import { applicantState } from '#src/community/admin/apply/applications.ts';
import {
  applicationTab,
  buildApplicationQueue,
  duplicateAnswerGroups,
} from '#src/community/admin/apply/application-queue.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import { moveApplyForm } from '#src/community/admin/apply/move-apply-form.ts';
import { findInvite, isInviteVouched } from '#src/community/admin/apply/use-invite-after-approval.ts';
import { presentBundle } from '#src/community/admin/invites/present-bundle.ts';
import { sendDirectInvite } from '#src/community/admin/invites/send-direct-invite.ts';
import { setStaffTier } from '#src/community/admin/roles/edits/member-roles.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { openWraps } from '#src/community/sync/control/planes/open-wraps.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { sendKeyRumor } from '#src/community/sync/rekey/send-key-rumor.ts';
import { vouchForRoot } from '#src/community/sync/rekey/vouch-for-root.ts';
import {
  approveApplication,
  claimApplication,
  markApplicationsAsSpam,
  rejectApplication,
  type ReviewAccess,
} from './decide-applications.ts';
import { queueOfStaff, readApplicationRecords } from './read-application-queue.ts';
import { renewApprovals } from './renew-approvals.ts';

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

const read = (pubkey: Pubkey, sk: Uint8Array) =>
  readApplyRecords(device.pool, {
    memo: new Map(),
    readers: [{ pubkey, signer: new SecretKeySigner(sk) }],
    relays: device.urls,
  });
const readQueue = async () =>
  buildApplicationQueue(await read(access.formKey.pk, access.formKey.sk), (by) => by === device.owner.pubkey);
/** The applicant's own copy is only on their device. */
async function stateOf({ pubkey, sk }: FixtureMember, letter: string) {
  const own = { sender: pubkey, d: applicationRecordId(idOf(letter)), createdAt: 1 };
  const content = JSON.stringify({ answers: {}, descriptor: 'x' });
  return applicantState([{ ...own, content }, ...(await read(pubkey, sk))], pubkey, access.formKey.pk);
}

test('only staff can decide applications, and applicants ignore answers by other keys', async () => {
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
  const wanted = { communityId: device.community.idHex, inviter: device.owner.pubkey, sinceSecs: 0 };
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

test('a decision does not replace another moderator’s decision that the user has not seen', async () => {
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

test('an answer that no relay accepts is sent later from the outbox', async () => {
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

test('a decision and the answer to the applicant are both stored before either is sent', async () => {
  const ana = newMember();
  await apply(ana, 'a', 'I sail');
  const [entry] = await readQueue();
  let stored: ReturnType<typeof listOutbox> | undefined;
  const refuseEvents = () => {
    stored ??= listOutbox();
    return undefined;
  };
  for (const relay of device.relays) relay.script({ refuseEvents });
  await rejectApplication(access, { entry: entry!, reason: 'rules', comment: '' });
  const recipients = (await stored)?.map(({ event }) => event.tags[0]?.[1]);
  expect(new Set(recipients)).toEqual(new Set([ana.pubkey, access.formKey.pk]));
  expect(await listOutbox()).toEqual([]);
});

test.each<[string, () => void]>([
  ['the signer refuses', () => vi.spyOn(device.user.signer, 'signEvent').mockRejectedValue(new Error('refused'))],
  ['no relay accepts', () => device.relays.forEach((relay) => relay.script({ refuseEvents: () => 'error: busy' }))],
])('the applicant gets no answer if %s the decision', async (_, refuse) => {
  const ana = newMember();
  await apply(ana, 'a', 'I sail');
  const [entry] = await readQueue();
  refuse();
  await expect(rejectApplication(access, { entry: entry!, reason: 'rules', comment: '' })).rejects.toThrow();
  expect([await listOutbox(), (await stateOf(ana, 'a')).kind]).toEqual([[], 'pending']);
});

test('350 applications can be marked as spam in one call', async () => {
  const targets = Array.from({ length: 350 }, () => ({ applicant: newMember().pubkey, id: idOf('a') }));
  await markApplicationsAsSpam(access, targets);
  const records = await read(access.formKey.pk, access.formKey.sk);
  const marked = records.flatMap(({ content }) => (JSON.parse(content) as { targets: unknown[] }).targets);
  expect(new Set(marked.map((target) => JSON.stringify(target)))).toHaveLength(350);
});

test('a repeated application keeps its spam mark, and identical answers are grouped', async () => {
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
  expect(duplicateAnswerGroups(queue).get(bo.pubkey)).toEqual([bo.pubkey, ana.pubkey]);
});

test('records that the signer fails to decrypt are decrypted on the next read', async () => {
  await apply(newMember(), 'a', 'I sail');
  const { pk, sk } = access.formKey;
  const signer = new SecretKeySigner(sk);
  const away = { nip44: { ...signer.nip44, decrypt: () => Promise.reject(new Error('timed out')) } };
  const search = { memo: new Map<string, unknown>(), relays: device.urls };
  expect(await readApplyRecords(device.pool, { ...search, readers: [{ pubkey: pk, signer: away }] })).toEqual([]);
  expect(await readApplyRecords(device.pool, { ...search, readers: [{ pubkey: pk, signer }] })).toHaveLength(1);
});

test('renewApprovals sends the new keys to approved applicants who have not joined yet', async () => {
  const [ana, bo, cy] = [newMember(), newMember(), newMember()];
  for (const who of [ana, bo, cy]) await apply(who, 'a', 'I sail');
  for (const entry of await readQueue()) await approveApplication(access, entry);
  // Of these, only Ana has neither joined nor been removed.
  const { id, relays } = device.community;
  await sendKeyRumor(
    device.pool,
    relays,
    userOf(bo).signer,
    buildJoinRumor(bo.pubkey, nowMs()),
    currentGuestbookStreamKey(device.community),
  );
  await readGuestbookPlane(device.pool, device.community);
  const fields = nextEditionFields(await device.state(), id, device.owner.pubkey, banListEntityId(id));
  await device.writeByHand(device.owner, buildBanListEdition(id, [cy.pubkey], fields));
  const control = await device.state();

  await device.changeRoot();
  await moveApplyForm(device.pool, device.community, device.user);
  const formKey = deriveApplyFormKey(device.community.controlRoot!);
  const form = (await fetchApplyForm(device.pool, formKey.pk, device.urls))!;
  access = { ...device.access(), formKey, form };
  expect((await stateOf(ana, 'a')).kind).toBe('pending');

  expect(await renewApprovals(access, AbortSignal.timeout(20_000))).toBe(1);
  const state = await stateOf(ana, 'a');
  expect(state.kind).toBe('approved');
  const sinceSecs = state.kind === 'approved' ? state.decision.createdAt - 600 : 0;
  const wanted = { communityId: device.community.idHex, inviter: device.owner.pubkey, sinceSecs };
  const invite = await findInvite(device.pool, userOf(ana), { ...wanted, signal: AbortSignal.timeout(9_000) });
  expect(invite?.community_root).toBe(bytesToHex(device.community.root));
  // For staff it is the same approval, so it isn't renewed again.
  const signal = AbortSignal.timeout(20_000);
  const records = await readApplicationRecords(device.pool, device.community, form.descriptor, signal);
  const entry = queueOfStaff(records, control).find(({ applicant }) => applicant === ana.pubkey);
  expect(entry).toMatchObject({ decision: { verdict: 'approve' }, revisions: [] });
  expect(await renewApprovals(access, signal)).toBe(0);
});

test('600 empty events do not hide an application, and most of them are not decrypted', async () => {
  const ana = newMember();
  await apply(ana, 'a', 'I sail', {}, nowSeconds() - 60);
  const tags = [
    ['p', access.formKey.pk],
    ['k', '30078'],
  ];
  const junk = (_: unknown, second: number) =>
    finalizeEvent({ kind: 1059, content: '', tags, created_at: nowSeconds() + second }, generateSecretKey());
  for (const event of Array.from({ length: 600 }, junk)) device.relays[0].add(event);

  const { community, form, pool } = access;
  const signal = AbortSignal.timeout(30_000);
  const records = await readApplicationRecords(pool, community, form.descriptor, signal);
  expect(records.map(({ sender }) => sender)).toEqual([ana.pubkey]);
  const opened = [...reviewDecryptMemo.keys()].filter((name) => name.startsWith(access.formKey.pk));
  expect(opened.length).toBeLessThan(200); // one in sixteen has the required proof of work by chance

  // The next read only requests possibly new records, and finds the new one.
  const bo = newMember();
  await apply(bo, 'b', 'I row');
  const next = await readApplicationRecords(pool, community, form.descriptor, signal);
  expect(next.map(({ sender }) => sender)).toEqual([ana.pubkey, bo.pubkey]);
});

test('isInviteVouched rejects an invite to a copy of the community with its real entries', async () => {
  const { community, pool, user } = access;
  const control = await device.state();
  const bundleOf = (keys: typeof community) => presentBundle({ community: keys, user }, control, { channels: [] });
  await vouchForRoot({ pool, user }, community, control);
  expect(await isInviteVouched(pool, bundleOf(community))).toBe(true);

  const copy = { ...community, root: randomKey32() };
  const stream = currentControlStreamKey(copy);
  for (const { seal } of await openWraps(device.relays[0].events, [currentControlStreamKey(community)])) {
    device.relays[0].add(await wrapStreamSeal(seal, stream, nowSeconds()));
  }
  expect(await isInviteVouched(pool, bundleOf(copy))).toBe(false);
});
