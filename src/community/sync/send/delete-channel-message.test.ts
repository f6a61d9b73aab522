import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { refuseToActFor, requireAccountInUse } from '#src/accounts/signers/left-accounts.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { dismissToast, presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { getOutboxEntry, unsentOutboxRows } from '../outbox/channel-outbox.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { channelQueryKey, deletedMessagesKey } from './channel-rows.ts';
import { reactionWithdrawal } from './channel-writes.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import type { ChannelSender } from './channel-sender.ts';
import { deleteChannelMessage, deleteOrToast } from './delete-channel-message.ts';
import { sendChannelMessage } from './send-channel-message.ts';

let relays: [TestRelay, TestRelay];
let fixture: SenderFixture;

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  fixture = new SenderFixture(relays.map(({ url }) => url));
  await fixture.open();
});
afterEach(async () => {
  await fixture.reload();
  await fixture.pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

const wrapsOn = ({ events }: TestRelay) => events.filter(({ kind }) => kind === STREAM_WRAP_KIND);

function watchToasts(): readonly Toast[] {
  const toasts: Toast[] = [];
  const stop = presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} });
  onTestFinished(() => {
    stop();
    for (const { id } of toasts) dismissToast(id);
  });
  return toasts;
}

const hidden = () => fixture.queryClient.getQueryData(deletedMessagesKey(fixture.channel.idHex));

test.each<[string, Partial<ChannelSender>, boolean]>([
  // The deletion event may expire after a month, when clients can't receive the message any more.
  ['on this device', {}, true],
  // Signed before the relays answered, so it can't have an expiration yet.
  ['elsewhere', { localSecret: undefined }, false],
])(
  'a deleted message and its edits are removed from relays, with the account’s key stored %s',
  async (_, account, mayExpire) => {
    const { rumorId } = await sendChannelMessage(fixture.sender(account), { content: 'secret' });
    const edit = { content: 'hidden', kind: 3302, target: rumorId };
    const { rumorId: editId } = await sendChannelMessage(fixture.sender(account), edit);
    await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([2, 2]);
    await deleteChannelMessage(fixture.sender(account), rumorId);
    expect(hidden()).toEqual([rumorId]);
    // The device no longer checks for them on relays either, which would send them again.
    expect([rumorId, editId].map(getOutboxEntry)).toEqual([undefined, undefined]);
    await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
    const [deletion] = await openChatBatch(wrapsOn(relays[0]), fixture.channel);
    expect(deletion).toMatchObject({ kind: DELETION_KIND });
    const expiration = Number(tagValue(deletion?.tags ?? [], 'expiration') ?? Infinity);
    expect(expiration).toBeGreaterThan(Date.now() / 1000 + 2_500_000);
    expect(expiration < Infinity).toBe(mayExpire);
  },
);

test('a deleted message under an old key is removed from relays', async () => {
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
  await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
  const [row] = fixture.rows();
  fixture.foundAnew(Math.floor(Date.now() / 1000) - 2_592_000);
  await fixture.reload();
  fixture.queryClient.setQueryData(channelQueryKey(fixture.channel.idHex), [row]);
  for (const relay of relays) relay.script({ login: 'streams' });
  await deleteChannelMessage(fixture.sender(), rumorId);
  const left = async () => (await openChatBatch(wrapsOn(relays[1]), fixture.channel)).map(({ kind }) => kind);
  await expect.poll(left).toEqual([DELETION_KIND]);
});

test.each([{ down: true }, { silent: true }])(
  'while a relay may still have the message, a deletion without expiration is sent: %j',
  async (script) => {
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
    await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
    relays[1].script(script);
    const deleting = deleteChannelMessage(fixture.sender(), rumorId);
    const findDeletion = async () =>
      (await openChatBatch(wrapsOn(relays[0]), fixture.channel)).find(({ kind }) => kind === DELETION_KIND);
    await expect.poll(findDeletion).toBeDefined();
    expect(tagValue((await findDeletion())?.tags ?? [], 'expiration')).toBeUndefined();
    await deleting;
  },
);

test('a message deleted while offline is deleted for all members after a reload', async () => {
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
  await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
  for (const relay of relays) relay.script({ down: true });
  await deleteChannelMessage(fixture.sender({ localSecret: undefined }), rumorId);
  await fixture.reload();
  for (const relay of relays) relay.script();
  const stop = fixture.recover();
  const kinds = async () => (await openChatBatch(wrapsOn(relays[0]), fixture.channel)).map(({ kind }) => kind);
  await expect.poll(kinds, { timeout: 20_000 }).toContain(DELETION_KIND);
  stop();
});

test.each<[string, RelayScript, () => Promise<unknown>, number]>([
  [
    'the page was closed while relays were asked to forget the message',
    { silent: true },
    () => new Promise(() => {}),
    1,
  ],
  [
    'relays forgot the message and refused the deletion',
    { refuseEvents: ({ kind }) => (kind === STREAM_WRAP_KIND ? 'error: busy' : undefined) },
    async () => {},
    0,
  ],
])('a deletion reaches everybody later if %s', async (_, script, sign, left) => {
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
  await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
  for (const relay of relays) relay.script(script);
  fixture.beforeSigning = sign;
  void deleteChannelMessage(fixture.sender(), rumorId);
  await expect.poll(() => unsentOutboxRows(fixture.member.pubkey, fixture.channel.idHex)).toHaveLength(1);
  await expect.poll(() => wrapsOn(relays[0]).length).toBe(left);
  await fixture.reload();
  for (const relay of relays) relay.script();
  const stop = fixture.recover();
  const kinds = async () => (await openChatBatch(wrapsOn(relays[0]), fixture.channel)).map(({ kind }) => kind);
  await expect.poll(kinds, { timeout: 5_000 }).toContain(DELETION_KIND);
  stop();
});

describe('a deletion that a remote signer had not signed when the page was closed', () => {
  const unsentDeletions = () =>
    unsentOutboxRows(fixture.member.pubkey, fixture.channel.idHex).filter(({ kind }) => kind === DELETION_KIND);
  const kindsOnRelay = async () => (await openChatBatch(wrapsOn(relays[0]), fixture.channel)).map(({ kind }) => kind);
  const removeAndClose = async (remove: (rumorId: EventId) => Promise<unknown>) => {
    fixture.method = 'bunker';
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
    await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
    fixture.beforeSigning = () => new Promise(() => {});
    void remove(rumorId);
    await expect.poll(unsentDeletions).toHaveLength(1);
    await fixture.reload();
    expect(unsentDeletions()).toHaveLength(1); // Hides the message.
  };

  test('is signed at the next start, and reaches everybody', async () => {
    await removeAndClose((id) => deleteChannelMessage(fixture.sender(), id));
    const stop = fixture.recover();
    await expect.poll(kindsOnRelay).toContain(DELETION_KIND);
    stop();
  });

  test('is sent after all if the account was left while the signer was asked', async () => {
    const { pubkey } = fixture.member;
    const asked = vi.fn<() => Promise<void>>(async () => {
      refuseToActFor(pubkey);
      requireAccountInUse(pubkey);
    });
    fixture.method = 'bunker';
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
    await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
    fixture.beforeSigning = asked;
    await expect(deleteChannelMessage(fixture.sender(), rumorId)).rejects.toThrow('left');
    await fixture.reload();
    // Another tab, which takes over before it reloads as well.
    fixture.beforeSigning = asked;
    const stopOther = fixture.recover();
    await expect.poll(() => asked.mock.calls).toHaveLength(2);
    stopOther();
    await fixture.reload();
    const stop = fixture.recover();
    await expect.poll(kindsOnRelay).toContain(DELETION_KIND);
    stop();
  });

  test.each([
    ['message', "The message couldn't be deleted", (id: EventId) => deleteChannelMessage(fixture.sender(), id)],
    [
      'reaction',
      "Your reaction couldn't be removed",
      (id: EventId) => sendChannelMessage(fixture.sender(), reactionWithdrawal(id)),
    ],
  ])('is dropped if it is refused at the next start, and the %s returns', async (_, title, remove) => {
    await removeAndClose(remove);
    fixture.beforeSigning = () => Promise.reject(new Error('declined'));
    const toasts = watchToasts();
    const stop = fixture.recover();
    await expect.poll(() => toasts).toMatchObject([{ title, description: 'declined' }]);
    expect(unsentDeletions()).toEqual([]);
    stop();
  });
});

test('a message deleted by another device of the account leaves the outbox, and is not sent again', async () => {
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'secret' });
  const [row] = fixture.rows();
  const deletionBy = (author: Pubkey) => {
    const id = author.replace(/^./, 'e') as EventId;
    return { ...row!, author, rumorId: id, kind: DELETION_KIND, content: '', tags: [...row!.tags, ['e', rumorId]] };
  };
  await ingestChannelMessages(fixture.community.idHex, [deletionBy(fixture.owner.pubkey)]);
  expect(getOutboxEntry(rumorId)).toBeDefined();
  await ingestChannelMessages(fixture.community.idHex, [deletionBy(fixture.member.pubkey)]);
  expect(getOutboxEntry(rumorId)).toBeUndefined();
});

test('a deletion that no relay accepts is dropped after a month', async () => {
  for (const relay of relays) relay.script({ down: true });
  const sent = { content: '', kind: DELETION_KIND, target: 'e1'.repeat(32) };
  const [old, recent] = await Promise.all(
    [31, 29].map((days) => sendChannelMessage(fixture.sender(), { ...sent, ms: Date.now() - days * 86_400_000 })),
  );
  await expect.poll(() => getOutboxEntry(old!.rumorId)?.state).toBe('failed');
  // Only a clock that is known to be right shows how old it is.
  setClockOffset(0);
  onTestFinished(resetClockOffset);
  const stop = fixture.recover();
  await expect.poll(() => getOutboxEntry(old!.rumorId)).toBeUndefined();
  expect(getOutboxEntry(recent!.rumorId)).toBeDefined();
  stop();
});

test('a message stays if its deletion is not signed, and members cannot delete messages of others', async () => {
  const elsewhere = { localSecret: undefined };
  const { rumorId } = await sendChannelMessage(fixture.sender(elsewhere), { content: 'mine' });
  await expect.poll(() => relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
  fixture.beforeSigning = () => Promise.reject(new Error('declined'));
  await expect(deleteChannelMessage(fixture.sender(elsewhere), rumorId)).rejects.toThrow('declined');
  expect(hidden()).toEqual([]);
  expect(relays.map((relay) => wrapsOn(relay).length)).toEqual([1, 1]);
  const toasts = watchToasts();
  await deleteOrToast(fixture.sender(), rumorId);
  expect(toasts).toMatchObject([{ description: 'declined', variant: 'destructive' }]);
  const { user } = fixture.sender();
  const other = fixture.sender({
    user: { ...user, pubkey: fixture.owner.pubkey },
    state: { ...fixture.state, ownerHex: user.pubkey },
  });
  await expect(deleteChannelMessage(other, rumorId)).rejects.toThrow('not permitted');
});
