import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, onTestFinished, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import {
  buildJoinRumor,
  buildLeaveRumor,
  buildSnapshotRumors,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { currentMembers } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { isByMember } from '#src/community/protocol/rules/old-key-rule.ts';
import type { OpenedRumorRow, PlainRumor, StreamRumor } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { askedMembers } from '#src/community/sync/control/planes/former-guestbooks.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { idOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { communityStore, toChannelRumor, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import {
  loadFound,
  queryChannelMentions,
  searchChannelMessages,
  searchMembersFirst,
} from '#src/community/sync/store/message-search.ts';
import { messageTextsOf, watchMessageTexts } from '#src/community/sync/store/message-texts.ts';
import { storeRumors } from '#src/community/sync/store/store-rumors.ts';
import { oldKeyRulesOf, rulesOfChannel } from './rules-of-channel.ts';

const END_SECS = 1_700_000_000;
const NOW_SECS = END_SECS + 3_600;
const people = new Map<string, Pubkey>();
/** Returns the same key for the same name. */
function keyOf(name: string): Pubkey {
  const key = people.get(name) ?? publicKeyOf(randomKey32());
  people.set(name, key);
  return key;
}

const { community: founded } = freshCommunity('Harbour', keyOf('owner'), []);
const community = withNewRoot(founded, { epoch: 1n, key: randomKey32(), refounder: keyOf('owner') }, END_SECS);
const [present = '', former = ''] = heldGuestbookStreamKeys(community).map(({ pk }) => pk);
const general = bytesToHex(randomKey32()) as ChannelId;
const state = controlStateWith({ ownerHex: keyOf('owner') });

const entry = ({ created_at, id, pubkey, ...rumor }: StreamRumor, streamPk: string, ms: number): PlainRumor => ({
  ...rumor,
  rumorId: id,
  author: pubkey,
  createdAt: created_at,
  ms,
  streamPk: streamPk as Pubkey,
});
const [list] = buildSnapshotRumors(keyOf('owner'), [keyOf('owner'), keyOf('ann')], 'ab'.repeat(32), END_SECS * 1_000);
const guestbook = [
  entry(list!, present, END_SECS * 1_000),
  entry(buildJoinRumor(keyOf('new'), NOW_SECS * 1_000), present, NOW_SECS * 1_000),
  ...['ann', 'gone', 'quiet', 'puppet'].map((name) => entry(buildJoinRumor(keyOf(name), 5_000), former, 5_000)),
  ...['gone', 'quiet'].map((name) => entry(buildLeaveRumor(keyOf(name), 9_000), former, 9_000)),
];
const { coalesced, given, history, refound } = deriveGuestbookState(
  community,
  guestbook,
  state,
  undefined,
  NOW_SECS * 1_000,
);
const rules = rulesOfChannel(community, state, general, { timeouts: new Map(), history, given, nowMs: 0 }, undefined);

const under = (
  epoch: bigint,
  secs: number,
  id: string,
  author: string,
  more: Parameters<typeof rowOf>[2] = {},
): ChatRow => ({
  ...rowOf(id, author, { ...more, ms: secs * 1_000 + 999 }),
  author: keyOf(author),
  epoch,
});

test('messages by excluded users under old keys are folded, whatever their author name and date', () => {
  const poll = under(0n, END_SECS - 90, 'a poll', 'ann', { kind: 1068 });
  const vote = { on: 'a poll', kind: 1018, tags: [['response', 'yes']] };
  const { calendarEvents, messages, pollVotes, reactions, ruled } = assembleChatRows(
    [
      poll,
      under(0n, END_SECS - 80, 'from somebody who left', 'gone'),
      under(0n, END_SECS - 70, 'an answer', 'ann', { tags: [['q', idOf('from somebody who left')]] }),
      under(0n, END_SECS - 60, 'never answered', 'quiet'),
      under(0n, END_SECS - 50, 'vote of ann', 'ann', vote),
      under(0n, END_SECS, 'still here', 'puppet'),
      under(0n, END_SECS, 'vote of the puppet', 'puppet', vote),
      under(0n, END_SECS, '🖕', 'puppet', { on: 'a poll', kind: 7 }),
      under(0n, END_SECS, 'tonight', 'puppet', { kind: 31923 }),
      // A reply that is only written now doesn't show that the message existed then.
      under(1n, NOW_SECS - 9, 'who is that?', 'ann', { tags: [['q', idOf('still here')]] }),
      under(1n, NOW_SECS, 'hello', 'new'),
    ],
    NOW_SECS,
    { banned: new Set() },
    rules,
  );
  const isFolded = (id: string) => ruled.has(idOf(id));
  expect(messages.filter(({ rumorId }) => !ruled.has(rumorId)).map(({ content }) => content)).toEqual([
    'a poll',
    'from somebody who left',
    'an answer',
    'who is that?',
    'hello',
  ]);
  expect(['never answered', 'still here'].map(isFolded)).toEqual([true, true]);
  expect(pollVotes.get(idOf('a poll'))?.map(({ pubkey }) => pubkey)).toEqual([keyOf('ann')]);
  expect([reactions.size, calendarEvents]).toEqual([0, []]);
});

test('a member’s reply unfolds only the message of a stranger that it answers', () => {
  const [answered, before] = [
    {
      tags: [
        ['q', idOf('hi')],
        ['q', idOf('soup')],
      ],
    },
    END_SECS - 90,
  ];
  const rows = [
    under(0n, before, 'a poll', 'ann', { kind: 1068 }),
    under(0n, before, 'hi', 'puppet'),
    under(0n, before, 'soup', 'puppet'),
    under(0n, before, 'welcome', 'ann', answered),
    under(0n, before, 'insult', 'puppet'),
    under(0n, before, 'in vain', 'ann', { on: 'insult', kind: 5 }),
    under(0n, before + 1, 'Pay to the wrong account', 'puppet', { on: 'soup', kind: 3302 }),
    under(0n, before, 'vote of the puppet', 'puppet', { on: 'a poll', kind: 1018, tags: [['response', 'yes']] }),
    under(0n, before, 'regretted', 'gone'),
    under(0n, before, 'taken back', 'gone', { on: 'regretted', kind: 5 }),
  ];
  const { messages, pollVotes, ruled } = assembleChatRows(rows, NOW_SECS, { banned: new Set() }, rules);
  const textsWhere = (isFolded: boolean) =>
    messages.filter(({ rumorId }) => ruled.has(rumorId) === isFolded).map(({ content }) => content);
  expect([textsWhere(false).sort(), textsWhere(true).sort()]).toEqual([
    ['a poll', 'hi', 'welcome'],
    ['Pay to the wrong account', 'insult'],
  ]);
  expect(pollVotes.size).toBe(0);
});

test('loadFound unfolds messages by strangers only if a member has answered them', async () => {
  const tags = [
    ['channel', general],
    ['epoch', '0'],
  ];
  const rows = [
    under(0n, END_SECS - 90, 'hi there', 'puppet', { tags }),
    under(0n, END_SECS - 80, 'hi all', 'puppet', { tags }),
    under(0n, END_SECS - 70, 'welcome', 'ann', { tags: [...tags, ['q', idOf('hi there')]] }),
    under(0n, END_SECS - 60, 'go away', 'puppet', { tags: [...tags, ['q', idOf('hi all')]] }),
  ].map(toUnsignedEvent);
  for (const event of rows) await communityStore(community.idHex).event(event);
  const found = await loadFound(
    community,
    rows.slice(0, 2).map((event) => toChannelRumor(event, general)),
  );
  const options = { ...rules, answers: found.answers };
  const { messages, ruled } = assembleChatRows(found.rows, NOW_SECS, { banned: new Set() }, options);
  expect(messages.map(({ content, rumorId }) => [content, ruled.has(rumorId)])).toEqual([
    ['hi there', false],
    ['hi all', true],
  ]);
});

test('messages by an author who is being looked up are hidden, and folded if that takes long', () => {
  const unread = { get: () => undefined, has: (author: Pubkey) => author === keyOf('ann'), isOpen: () => true };
  const rows = ['ann', 'left'].map((name, at) => under(0n, END_SECS - 80 + at, `by ${name}`, name));
  const foldWhile = (isAwaited: boolean, isLookupLong = false) => {
    const given = { ...unread, isAwaited: () => isAwaited, isLookupLong: () => isLookupLong };
    const guestbook = { timeouts: new Map(), given, nowMs: 0 };
    const ruling = rulesOfChannel(community, state, general, guestbook, undefined);
    const { awaited, messages, ruled } = assembleChatRows(rows, NOW_SECS, { banned: new Set() }, ruling);
    return [messages.map(({ content }) => content), awaited.size, ruled.size];
  };
  expect(foldWhile(true)).toEqual([['by ann'], 1, 0]);
  expect(foldWhile(false)).toEqual([['by ann', 'by left'], 0, 0]);
  // Strangers' messages must not be shown only because a flood delays the lists.
  expect(foldWhile(false, true)).toEqual([['by ann', 'by left'], 0, 1]);
});

test('a member’s message is not spam because strangers copy it', () => {
  const content = 'We meet at eight by the old crane and bring the long ladder';
  const copies = Array.from({ length: 20 }, (_, at) =>
    under(0n, END_SECS - 80 + at, `copy ${at}`, `puppet ${at}`, { content }),
  );
  const original = under(0n, END_SECS - 90, 'original', 'ann', { content });
  const answer = under(0n, END_SECS - 40, 'an answer', 'ann');
  for (const nearby of [[], copies]) {
    const shown = nearby.length > 0 ? [original, answer] : [original, ...copies, answer];
    const { quarantined } = assembleChatRows(shown, NOW_SECS, { banned: new Set() }, { ...rules, nearby });
    expect(quarantined.has(original.rumorId)).toBe(false);
  }
});

test('messages by strangers do not displace members’ messages from search results', async () => {
  await storeRumors(community.idHex, guestbook as OpenedRumorRow[], 'guestbook');
  const tags = [
    ['channel', general],
    ['epoch', '0'],
  ];
  const rows = ['ann', 'puppet', 'puppet'].map((name, at) =>
    under(0n, END_SECS - 90 + at, `soup ${at}`, name, { tags }),
  );
  for (const row of rows) await communityStore(community.idHex).event(toUnsignedEvent(row));
  onTestFinished(watchMessageTexts(community.idHex, () => {}));
  await messageTextsOf(community.idHex)?.update();
  const found = await searchMembersFirst(community, (isBy) =>
    searchChannelMessages(community.idHex, [general], { query: 'soup', isBy, limit: 1 }),
  );
  expect(found.flat().map(({ content }) => content)).toEqual(['soup 0', 'soup 2']);
});

test('messages that only contain the word "everyone" displace no mentions', async () => {
  const tags = [
    ['channel', general],
    ['epoch', '0'],
  ];
  for (const [at, content] of ['Hey @everyone', 'everyone is here'].entries()) {
    const row = under(0n, END_SECS - 90 + at, `everyone ${at}`, 'owner', { content, tags });
    await communityStore(community.idHex).event(toUnsignedEvent(row));
  }
  const search = { everyoneAuthors: [keyOf('owner')], limit: 1, counts: () => true };
  const found = await queryChannelMentions(community.idHex, [general], keyOf('ann'), search);
  expect(found.map(({ content }) => content)).toContain('Hey @everyone');
});

test('a search looks up only authors of messages that it finds', async () => {
  const twice = withNewRoot(community, { epoch: 2n, key: randomKey32(), refounder: keyOf('owner') }, END_SECS + 9);
  const [live = ''] = heldGuestbookStreamKeys(twice).map(({ pk }) => pk);
  const [members] = buildSnapshotRumors(keyOf('owner'), [keyOf('owner')], 'ab'.repeat(32), (END_SECS + 9) * 1_000);
  await storeRumors(twice.idHex, [entry(members!, live, (END_SECS + 9) * 1_000)] as OpenedRumorRow[], 'guestbook');
  const search = (query: string) =>
    searchMembersFirst(twice, (isBy) => searchChannelMessages(twice.idHex, [general], { query, isBy, limit: 9 }));
  onTestFinished(watchMessageTexts(twice.idHex, () => {}));
  await messageTextsOf(twice.idHex)?.update();
  await search('pie');
  expect(askedMembers(twice.idHex)).toEqual(new Set());
  await search('soup');
  expect(askedMembers(twice.idHex)).toEqual(new Set([keyOf('puppet')]));
});

test.each([
  ['is folded if it is dated after the author’s last key', new Set<Pubkey>(), ['in time'], ['later']],
  ['counts as a stranger’s if the founder who wrote the list is banned', new Set([keyOf('mod')]), [], ['in time']],
])('a message by an author whom only an old member list names %s', (_, banned, shown, folded) => {
  const refounded = withNewRoot(community, { epoch: 2n, key: randomKey32(), refounder: keyOf('owner') }, END_SECS + 9);
  const twice = {
    ...refounded,
    heldRoots: refounded.heldRoots.map((root) => (root.epoch === 1n ? { ...root, refounder: keyOf('mod') } : root)),
  };
  const [now = '', middle = ''] = heldGuestbookStreamKeys(twice).map(({ pk }) => pk);
  const listOf = (founder: string, names: readonly string[], secs: number) =>
    buildSnapshotRumors(keyOf(founder), names.map(keyOf), 'ab'.repeat(32), secs * 1_000)[0]!;
  const lists = [
    entry(listOf('owner', ['owner', 'ann'], END_SECS + 9), now, (END_SECS + 9) * 1_000),
    entry(listOf('mod', ['owner', 'ann', 'left'], END_SECS), middle, END_SECS * 1_000),
  ];
  const control = controlStateWith({ ownerHex: keyOf('owner'), banned });
  const guestbookNow = deriveGuestbookState(twice, lists, control, undefined, NOW_SECS * 1_000);
  const ruling = rulesOfChannel(twice, control, general, { ...guestbookNow, nowMs: 0 }, undefined);
  const rows = [
    under(1n, END_SECS + 5, 'in time', 'left'),
    under(1n, END_SECS + 99, 'later', 'left'),
    under(1n, END_SECS + 99, 'by a stranger', 'puppet'),
  ];
  const { messages, ruled } = assembleChatRows(rows, NOW_SECS, { banned }, ruling);
  const textsWhere = (isFolded: boolean) =>
    messages.filter(({ rumorId }) => ruled.has(rumorId) === isFolded).map(({ content }) => content);
  expect([textsWhere(false), textsWhere(true)]).toEqual([shown, folded]);
});

test('members’ messages dated after a change of keys are shown, and resent ones only once', () => {
  const rows = [
    under(0n, END_SECS + 100, 'after the date', 'ann'),
    under(0n, END_SECS + 200, 'sent again', 'ann'),
    { ...under(1n, END_SECS + 200, 'sent again', 'ann'), rumorId: idOf('once more') },
    under(0n, END_SECS + 300, 'gone by then', 'gone'),
    under(0n, END_SECS + 300, 'locked out', 'puppet'),
  ];
  const { messages, quarantined } = assembleChatRows(rows, NOW_SECS, { banned: new Set() }, rules);
  expect(messages.map(({ content, epoch }) => `${content} ${epoch}`)).toEqual(['after the date 0', 'sent again 1']);
  expect(quarantined.size).toBe(0);
});

test('replaced keys of a private channel follow the same rules, for members who may view it', () => {
  const [id, key] = [randomKey32(), randomKey32()];
  const room = { id, key, epoch: 2n, name: 'room', priors: [{ key, epoch: 1n, retiredAt: END_SECS }] };
  const roleId = 'cd'.repeat(32);
  const scope = { kind: 'channel', channelId: bytesToHex(id) } as const;
  const roster = {
    roles: [{ roleId, name: 'Crew', position: 1, permissions: 0n, color: 0, scope }],
    grants: [{ member: keyOf('ann'), roleIds: [roleId] }],
  };
  const inRoom = rulesOfChannel(
    { ...community, privateChannels: [room] },
    controlStateWith({ ownerHex: keyOf('owner'), roster }),
    bytesToHex(id) as ChannelId,
    { timeouts: new Map(), history, given, nowMs: 0 },
    undefined,
  );
  const rows = ['ann', 'new', 'puppet'].flatMap((name) => [
    under(1n, END_SECS - 9, `${name} before`, name),
    under(1n, END_SECS + 9, `${name} after`, name),
  ]);
  const { messages, ruled } = assembleChatRows(rows, NOW_SECS, { banned: new Set() }, inRoom);
  const shown = messages.filter(({ rumorId }) => !ruled.has(rumorId));
  expect(new Set(shown.map(({ content }) => content))).toEqual(new Set(['ann before', 'new before', 'ann after']));
});

test('oldKeyRulesOf leaves out banned members who are still on the member list', () => {
  const control = controlStateWith({ ownerHex: keyOf('owner'), banned: new Set([keyOf('ann')]) });
  const rows = ['owner', 'ann', 'puppet'].map((name) => ({
    ...under(0n, END_SECS - 9, `by ${name}`, name),
    channelIdHex: general,
  }));
  const { counts } = oldKeyRulesOf(community, given, control);
  expect(rows.filter(counts).map(({ content }) => content)).toEqual(['by owner']);
});

test('an excluded user with old keys is not a member, and adds no app data', () => {
  const postedMs = new Map([[keyOf('puppet'), END_SECS * 1_000 + 999]]);
  const members = currentMembers(coalesced, postedMs, new Set(), undefined, refound);
  expect(members).toEqual(new Set(['owner', 'ann', 'new'].map(keyOf)));
  const counts = isByMember(community, given);
  const names = ['owner', 'ann', 'new', 'puppet'];
  expect(names.filter((name) => counts({ author: keyOf(name) }))).toEqual(['owner', 'ann', 'new']);
});
