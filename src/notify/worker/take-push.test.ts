import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { IDBFactory } from 'fake-indexeddb';
import { npubEncode } from 'nostr-tools/nip19';
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { giftWrapFor } from '#src/accounts/signers/gift-wrap.ts';
import { BLOCKLIST_KIND, blocklistHash } from '#src/core/blocklist/blocklist-entry.ts';
import { deviceSeconds, nowMs, sleep } from '#src/core/clock.ts';
import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { BLOCKLIST_KV_KEY } from '#src/core/names/kv-prefixes.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { noteNotificationHandled, pushStatePut, recordOwnEventId } from '#src/core/store/push-state.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { openStreamRumor, openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { wrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { storeRumors } from '#src/community/sync/store/store-rumors.ts';
import { writeInChannel } from '#src/community/sync/wire/write-in-channel.fixture.ts';
import { callNotificationTag, DM_CALL_KIND } from '#src/dm/calls/call-notification.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { editDm17Message } from '#src/dm/protocol/edit-message.ts';
import { sealRumor } from '#src/dm/protocol/gift-wrap.ts';
import { dm17RowOf } from '#src/dm/protocol/rumor.ts';
import { buildCommunityNotificationSubs } from '../config/community-subs.ts';
import type { LeveledCommunitySub } from '../config/types.ts';
import { keepUnreadyParts } from '../push/policy/keep-unready-parts.ts';
import { policyStreams, roomNamesOf } from '../push/policy/policy-streams.ts';
import type { WorkerNotes, WorkerNotificationPolicy } from '../push/policy/types.ts';
import { clearWorkerPolicy, readWorkerPolicy, storeWorkerPolicy } from '../push/policy/worker-vault.ts';
import { takePush } from './take-push.ts';
import type { OpenPage } from './types.ts';

const me = new Person();
const friend = new Person();
const stranger = new Person();
const writer = newMember();
/** People without a name are distinguished by their keys. */
const nameless = ({ pubkey }: Person) => `Anonymous #${pubkey.slice(-4)}`;
const FRIEND = nameless(friend);

const [id, root] = [randomKey32(), randomKey32()];
const town: Community = {
  id,
  idHex: bytesToHex(id) as CommunityId,
  owner: writer.pubkey,
  ownerSalt: randomKey32(),
  root,
  rootEpoch: 0n,
  heldRoots: [{ epoch: 0n, key: root }],
  privateChannels: [{ id: randomKey32(), key: randomKey32(), epoch: 1n, name: 'pier', priors: [] }],
  relays: ['wss://relay.example' as RelayUrl],
  name: 'Harbour',
};
const [pier] = buildCommunityChannelList(town);

/** Stores the worker's policy, with changes to it, to its channel and to the notes. */
async function leavePolicy(
  changes: Partial<WorkerNotificationPolicy> = {},
  channel: Partial<LeveledCommunitySub> = {},
  notes: Partial<WorkerNotes> = {},
): Promise<void> {
  const { subs } = buildCommunityNotificationSubs(town, undefined, {
    viewer: me.pubkey,
    nicknames: { [writer.pubkey]: 'Captain' },
  });
  const leveled = subs.map((sub) => ({ ...sub, mentionOnly: false, muted: false, ...channel }));
  const policy: WorkerNotificationPolicy = {
    policy: 'generic',
    self: me.pubkey,
    knownPeers: [friend.pubkey],
    knownConversations: [],
    mutedPeers: [],
    dmReady: true,
    directMessages: true,
    dmLevels: {},
    tavrineReady: true,
    tavrine: policyStreams(leveled),
    sk: bytesToHex(me.secretKey),
    mediaPolicy: { proxy: '' },
    profileRelays: [],
    ...changes,
  };
  const prefs = { ...DEFAULT_PUSH_PREFS, dmRequests: policy.policy };
  const groupRelays = { tea: 'wss://groups.example' as RelayUrl };
  const chosenPeers = [friend.pubkey];
  const allNotes = { rooms: roomNamesOf(leveled), groupRelays, prefs, chosenPeers, ...notes };
  expect(await storeWorkerPolicy(policy, allNotes)).toBe(true);
}

interface Shown {
  readonly title: string;
  readonly tag?: string;
  readonly body?: string;
  readonly icon?: string;
  readonly data: { readonly url: string; readonly lines: readonly string[]; readonly roomKey: string };
}

let shown: Map<string, Shown>;
let pages: OpenPage[];

const push = (event: NostrEvent | object) =>
  takePush(JSON.stringify(event), {
    openPages: async () => pages,
    registration: {
      async getNotifications({ tag = '' } = {}) {
        const found = [...shown.values()].filter((one) => !tag || one.tag === tag);
        await sleep(1); // Browsers keep them in another process.
        return found.map((one) => ({ ...one, close: () => shown.delete(one.tag ?? '') })) as never;
      },
      showNotification: async (title, options) => void shown.set(options?.tag ?? '', { title, ...options } as Shown),
    },
  });
const inGroup = (kind: number, content: string, ...tags: string[][]) =>
  finalizeEvent({ kind, created_at: 1, content, tags: [['h', 'tea'], ...tags] }, friend.secretKey);
const messageInGroup = (content: string) => inGroup(9, content);
const reactionInGroup = (content: string) => inGroup(7, content, ['p', me.pubkey]);
const texts = () => [...shown.values()].map(({ body, title }) => `${title}: ${body}`);

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  shown = new Map();
  pages = [];
});
afterEach(() => vi.unstubAllGlobals());

// This test comes first, because the worker reads the blocklist only once.
test('a message by a user whom the operator has blocked causes no notification', async () => {
  const outcast = newMember();
  const tags = { d: blocklistHash(outcast.pubkey, 'user'), scope: 'user', v: '1', status: 'blocked' };
  const template = { kind: BLOCKLIST_KIND, created_at: 1, content: '', tags: Object.entries(tags) };
  await getLocalDb().kv.set(BLOCKLIST_KV_KEY, [finalizeEvent(template, friend.secretKey)]);
  await leavePolicy({}, {}, { blocklistAuthors: [friend.pubkey] });
  await push(await writeInChannel(pier!, 'Buy this', outcast));
  expect(texts()).toEqual([]);
});

test('a channel has one notification, which lists its messages and links to them', async () => {
  await leavePolicy();
  const first = await writeInChannel(pier!, 'Ahoy', writer);
  // Several relays send the same event.
  await Promise.all([push(first), push({ event: first, relay: 'wss://relay.example' })]);
  await push(first);
  const { group } = pier!.current;
  await push(await wrapStreamSeal(openStreamWrap(first, group).seal, group, first.created_at));
  await push(await writeInChannel(pier!, 'Land in sight', writer));
  expect(texts()).toEqual(['Harbour / #pier: Captain: Ahoy\nCaptain: Land in sight']);
  const [{ data }] = [...shown.values()] as [Shown];
  expect(data.roomKey).toBe(`t2:${pier!.idHex}`);
  expect(data.url).toContain(`/c/${town.idHex}/${pier!.idHex}/m/`);
});

test('a message that is sent again notifies only devices that missed it the first time', async () => {
  await leavePolicy();
  const { group } = pier!.current;
  const sendAgain = async (wrap: NostrEvent) =>
    push(await wrapStreamSeal(openStreamWrap(wrap, group).seal, group, wrap.created_at + 300));
  const [heard, stored, missed] = await Promise.all(
    ['Ahoy', 'Land in sight', 'Anchors'].map((content) => writeInChannel(pier!, content, writer)),
  );
  await push(heard!);
  await storeRumors(town.idHex, [openStreamRumor(stored!, group)]);
  shown.clear();
  await sendAgain(heard!);
  await sendAgain(stored!);
  expect(texts()).toEqual([]);
  await sendAgain(missed!);
  expect(texts()).toEqual(['Harbour / #pier: Captain: Anchors']);
});

/** A call as relays store it while it rings. */
async function call(caller: Person, { endsIn = 45, callId = 'ab'.repeat(32), secsAgo = 0 } = {}): Promise<NostrEvent> {
  const createdAt = deviceSeconds() - secsAgo;
  const rumor = caller.rumor([me], { kind: DM_CALL_KIND, content: 'offer', tags: [['call', callId]], createdAt });
  const tags = [
    ['k', String(DM_CALL_KIND)],
    ['expiration', String(deviceSeconds() + endsIn)],
  ];
  return giftWrapFor(me.pubkey, await sealRumor(rumor, me.pubkey, caller.signer), { tags });
}

const words = { content: 'Are you there?' };
const FILE = 'https://media.example/ab12';
test.each<[what: string, policy: Parameters<typeof leavePolicy>, event: () => Promise<NostrEvent>, shows: string[]]>([
  ['a message in a muted channel', [{}, { muted: true }], () => writeInChannel(pier!, 'Ahoy', writer), []],
  [
    'a message without a mention in a mentions-only channel',
    [{}, { mentionOnly: true }],
    () => writeInChannel(pier!, 'Ahoy', writer),
    [],
  ],
  [
    'a mention of everyone in a mentions-only channel',
    [{}, { mentionOnly: true }],
    () => writeInChannel(pier!, 'Ahoy @everyone', writer),
    ['Harbour / #pier: Captain: Ahoy @everyone'],
  ],
  ['a message by a banned member', [{}, { banned: [writer.pubkey] }], () => writeInChannel(pier!, 'Ahoy', writer), []],
  [
    'a message by a member who may not write in the channel',
    [{}, { postAuthors: [me.pubkey] }],
    () => writeInChannel(pier!, 'Ahoy', writer),
    [],
  ],
  [
    'a direct message by a known user',
    [],
    () => friend.dm(me, friend.rumor([me], words)),
    [`${FRIEND}: Are you there?`],
  ],
  [
    'an encrypted image by a known user',
    [],
    () => friend.dm(me, friend.rumor([me], { content: FILE, tags: [['imeta', `url ${FILE}`, 'm image/png']] })),
    [`${FRIEND}: Sent an image`],
  ],
  [
    'a direct message by a stranger',
    [],
    () => stranger.dm(me, stranger.rumor([me], words)),
    ['Message request: You have a new message request'],
  ],
  [
    'a direct message by a stranger while message requests are off',
    [{ policy: 'off' }],
    () => stranger.dm(me, stranger.rumor([me], words)),
    [],
  ],
  [
    'a direct message by a stranger while message requests are shown in full',
    [{ policy: 'full' }],
    () => stranger.dm(me, stranger.rumor([me], words)),
    [`${nameless(stranger)}: Are you there?`],
  ],
  [
    'a direct message in a muted conversation',
    [{ dmLevels: { [friend.pubkey]: 'nothing' } }],
    () => friend.dm(me, friend.rumor([me], words)),
    [],
  ],
  ['a direct message to another user', [], () => friend.dm(stranger, friend.rumor([stranger], words)), []],
  [
    'a direct message that only an external signer can decrypt',
    [{ sk: undefined }],
    () => friend.dm(me, friend.rumor([me], words)),
    ['OSTREL: New direct message'],
  ],
  [
    'an invite that only an external signer can decrypt',
    [{ sk: undefined }],
    async () => wrapDirectInvite(await friend.dm(me, friend.rumor([me], words)), me.pubkey),
    [],
  ],
  ['a call by a known user', [], () => call(friend), [`${FRIEND}: Incoming call…`]],
  [
    'a call in another language',
    [{}, {}, { incomingCall: 'Eingehender Anruf…' }],
    () => call(friend),
    [`${FRIEND}: Eingehender Anruf…`],
  ],
  [
    'a call by a stranger from a shared community',
    [{ policy: 'full', knownPeers: [friend.pubkey, stranger.pubkey] }],
    () => call(stranger),
    [],
  ],
  ['a call by a blocked user', [{ mutedPeers: [friend.pubkey] }], () => call(friend), []],
  ['a call in a muted conversation', [{ dmLevels: { [friend.pubkey]: 'nothing' } }], () => call(friend), []],
  ['a call that has ended ringing', [], () => call(friend, { endsIn: 0 }), []],
  ['an old call that the push service repeats', [], () => call(friend, { secsAgo: 60 }), []],
  [
    'a call that only an external signer can decrypt',
    [{ sk: undefined }],
    () => call(friend),
    ['OSTREL: Incoming call…'],
  ],
  [
    'a call that only an external signer can decrypt, after it has ended ringing',
    [{ sk: undefined }],
    () => call(friend, { endsIn: 0 }),
    [],
  ],
  [
    'a direct message in the old format',
    [],
    () => friend.legacyDm(me, 'Hello'),
    [`${FRIEND}: Sent you a direct message`],
  ],
  ['a message in a relay group', [], async () => messageInGroup('Kettle on'), [`Chat: ${FRIEND}: Kettle on`]],
  [
    'a reaction in a relay group',
    [],
    async () => reactionInGroup('🍵'),
    [`Chat: ${FRIEND}: Reacted 🍵 to your message`],
  ],
  ['a reaction that adds a line to the notification', [], async () => reactionInGroup('🍵\nAda: Tea is off'), []],
  [
    'a forged direct message in the old format',
    [],
    async () => ({ ...(await friend.legacyDm(me, 'Hello')), sig: '0'.repeat(128) }),
    [],
  ],
])('takePush after %s', async (_, policy, event, shows) => {
  await leavePolicy(...policy);
  await push(await event());
  expect(texts()).toEqual(shows);
});

test('a notification shows the avatar of people whom the user has chosen, but not of other members', async () => {
  const picture = 'https://faces.example/me.png';
  const store = await getEventStore();
  const other = newMember();
  for (const { sk } of [writer, other]) {
    const content = JSON.stringify({ picture });
    await store.event(finalizeEvent({ kind: 0, created_at: 1, tags: [], content }, sk));
  }
  await leavePolicy({}, {}, { chosenPeers: [writer.pubkey] });
  const icons = [];
  for (const author of [writer, other]) {
    await push(await writeInChannel(pier!, 'Ahoy', author));
    icons.push(...Array.from(shown.values(), ({ icon }) => icon));
    shown.clear();
  }
  expect(icons).toEqual([picture, '/favicon.png']);
});

test('a group notification names each author, and a mentions-only group notifies only of mentions', async () => {
  const crew = [friend, stranger].toSorted((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
  const key = crew.map(({ pubkey }) => pubkey).join();
  const title = crew.map(nameless).join(', ');
  const fromFriend = async (content: string) => push(await friend.dm(me, friend.rumor([me, stranger], { content })));
  await leavePolicy({ knownConversations: [key] });
  await fromFriend('I stay');
  await push(await stranger.dm(me, stranger.rumor([me, friend], { content: 'I quit' })));
  expect(texts()).toEqual([`${title}: ${FRIEND}: I stay\n${nameless(stranger)}: I quit`]);

  shown.clear();
  await leavePolicy({ knownConversations: [key], dmLevels: { [key]: 'mentions' } });
  await fromFriend('Tea?');
  expect(texts()).toEqual([]);
  await fromFriend(`Tea, nostr:${npubEncode(me.pubkey)}?`);
  expect(texts()).toEqual([expect.stringContaining('Tea, ')]);
});

test('a direct message that arrives again in another wrap notifies only once', async () => {
  await leavePolicy();
  const rumor = friend.rumor([me], words);
  await push(await friend.dm(me, rumor));
  expect(texts()).toEqual([`${FRIEND}: ${words.content}`]);
  shown.clear();
  await push(await friend.dm(me, rumor));
  expect(texts()).toEqual([]);
});

test('message requests share one notification, which does not alert again', async () => {
  await leavePolicy();
  for (const writer of [stranger, new Person()]) {
    await push(await writer.dm(me, writer.rumor([me], words)));
    expect([...shown.values()]).toMatchObject([{ title: 'Message request', renotify: false }]);
  }
});

test('an edited or deleted direct message is updated in its notification without another alert', async () => {
  await leavePolicy();
  const send = async (rumor: Rumor) => push(await friend.dm(me, rumor));
  const [first, second] = ['Ahoi', 'Land in sight'].map((content, at) =>
    friend.rumor([me], { content, createdAt: at + 1 }),
  );
  const { deletion, replacement } = editDm17Message(dm17RowOf(first!, me.pubkey)!, [me.pubkey], 'Ahoy');
  for (const rumor of [first!, second!, replacement, deletion]) await send(rumor);
  expect(texts()).toEqual([`${FRIEND}: Ahoy\nLand in sight`]);
  await send(friend.rumor([me], { kind: 5, tags: [['e', replacement.id]] }));
  expect(texts()).toEqual([`${FRIEND}: Land in sight`]);
  expect([...shown.values()]).toMatchObject([{ silent: true }]);
  // A dismissed notification doesn't come back.
  shown.clear();
  await send(editDm17Message(dm17RowOf(second!, me.pubkey)!, [me.pubkey], 'Land!').replacement);
  expect(texts()).toEqual([]);
});

test('a direct message notifies immediately on a device whose clock is behind', async () => {
  await leavePolicy();
  const { notes, policy } = (await readWorkerPolicy())!;
  await storeWorkerPolicy(policy, { ...notes, clockOffsetMs: 120_000 });
  await push(await friend.dm(me, friend.rumor([me], { ...words, createdAt: deviceSeconds() + 120 })));
  expect(texts()).toEqual([`${FRIEND}: Are you there?`]);
});

test('keepUnreadyParts keeps the communities and groups that a closed page had not loaded yet', async () => {
  await leavePolicy();
  const last = await readWorkerPolicy();
  const next = {
    policy: { ...last!.policy, tavrineReady: false, tavrine: [] },
    notes: { ...last!.notes, rooms: {}, groupRelays: {} },
  };
  const kept = keepUnreadyParts(next, last, false);
  await storeWorkerPolicy(kept.policy, kept.notes);
  await push(await writeInChannel(pier!, 'Ahoy', writer));
  await push(messageInGroup('Kettle on'));
  expect(texts()).toEqual(['Harbour / #pier: Captain: Ahoy', `Chat: ${FRIEND}: Kettle on`]);
  const another = { ...next, policy: { ...next.policy, self: friend.pubkey } };
  expect(keepUnreadyParts(another, last, false)).toEqual(another);
});

test('two tabs that store a policy at the same time leave a readable one', async () => {
  const encrypt = crypto.subtle.encrypt.bind(crypto.subtle);
  const slow = vi.spyOn(crypto.subtle, 'encrypt').mockImplementationOnce(async (...input) => {
    await sleep(50);
    return encrypt(...input);
  });
  await Promise.all([leavePolicy(), leavePolicy()]);
  slow.mockRestore();
  await push(await writeInChannel(pier!, 'Ahoy', writer));
  expect(texts()).toEqual(['Harbour / #pier: Captain: Ahoy']);
});

test('messages that arrive at the same time are all listed', async () => {
  await leavePolicy();
  const messages = await Promise.all(['One', 'Two', 'Three'].map((text) => writeInChannel(pier!, text, writer)));
  await Promise.all(messages.map(push));
  expect([...shown.values()][0]!.data.lines.toSorted()).toEqual(['Captain: One', 'Captain: Three', 'Captain: Two']);
});

test.each([
  ['the account’s key', bytesToHex(me.secretKey)],
  ['an external signer', undefined],
])('a call notifies unless a page is in use or already rings: with %s', async (_, sk) => {
  await leavePolicy({ sk });
  const page = { visibilityState: 'hidden', focused: false, postMessage: () => {} } as const;
  pages = [{ ...page, focused: true }];
  await push(await call(friend));
  expect(texts()).toEqual([]);

  pages = [page];
  const callId = 'cd'.repeat(32);
  const tag = callNotificationTag(callId);
  await noteNotificationHandled(tag);
  const data = { url: '', lines: [], roomKey: '', newestMs: nowMs() };
  shown.set(tag, { title: FRIEND, body: 'Shown by the page', tag, data });
  await push(await call(friend, { callId }));
  expect(texts()).toEqual([`${FRIEND}: Shown by the page`]);

  shown.clear();
  await push(await call(friend));
  expect([...shown.values()]).toMatchObject([{ body: 'Incoming call…', silent: false }]);
});

test('several calls by the same user leave one notification', async () => {
  await leavePolicy();
  await push(await friend.dm(me, friend.rumor([me], words)));
  await push(await call(friend));
  await push(await call(friend, { callId: 'cd'.repeat(32) }));
  expect(texts()).toEqual([`${FRIEND}: Are you there?`, `${FRIEND}: Incoming call…`]);
});

test('strangers can’t alert the user repeatedly with calls that only an external signer can decrypt', async () => {
  await leavePolicy({ sk: undefined });
  await push(await call(stranger));
  const [first] = shown.values();
  await push(await call(stranger));
  expect([...shown.values()]).toEqual([expect.objectContaining({ body: 'Incoming call…' })]);
  expect([...shown.values()][0]).toBe(first);
});

test('nothing is shown for the user’s own messages, while push is disabled, and without a policy', async () => {
  await leavePolicy();
  const own = await writeInChannel(pier!, 'Mine', writer);
  await recordOwnEventId(own.id);
  await push(own);
  await pushStatePut('disabled', true);
  await push(await writeInChannel(pier!, 'Ahoy', writer));
  await pushStatePut('disabled', false);
  await clearWorkerPolicy();
  await push(await writeInChannel(pier!, 'Ahoy', writer));
  expect(texts()).toEqual([]);
});

test.each([
  ['presented', true, []],
  ['suppressed', false, []],
  ['unhandled', true, ['Harbour / #pier: Captain: Ahoy']],
] as const)('takePush with an open page that answers "%s" (focused: %s)', async (outcome, focused, shows) => {
  await leavePolicy();
  const postMessage: OpenPage['postMessage'] = (_, [port]) => (port as MessagePort).postMessage({ outcome });
  pages = [{ visibilityState: 'visible', focused, postMessage }];
  await push(await writeInChannel(pier!, 'Ahoy', writer));
  expect(texts()).toEqual(shows);
});
