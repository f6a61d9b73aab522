import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { rumorSendMs } from '../codec/rumor-send-ms.ts';
import { GUESTBOOK_TIMEOUT_KIND } from '../kinds.ts';
import { controlStateWith } from '../rules/control-state.fixture.ts';
import type { Community, PlainRumor, StreamRumor } from '../types.ts';
import { foldNicknames, latestNicknames, nicknameToCarry, normalizeNicknameInput } from './fold-nicknames.ts';
import { foldTimeouts, isWithinActiveTimeout } from './fold-timeouts.ts';
import { withNewcomers } from './given-roots.ts';
import { uncheckedSnapshotKeys } from './guestbook-entries.ts';
import {
  firstKickedOutAfter,
  guestbookHistory,
  isJoined,
  isOutAt,
  wasKickedAcross,
  wasKickedSince,
} from './guestbook-history.ts';
import {
  buildJoinRumor,
  buildKickRumor,
  buildLeaveRumor,
  buildNicknameRumor,
  buildSnapshotRumors,
  buildTimeoutRumor,
} from './guestbook-rumors.ts';
import { guestbookAuthorityMap } from './guestbook-stream-keys.ts';
import { currentMembers, latestGuestbookStates, refoundSnapshot } from './latest-guestbook-states.ts';
import { refoundRejoinMs } from './refound-rejoin.ts';
import { clearGuestbookExtras, loadGuestbookExtras } from '#src/community/sync/control/load-guestbook-extras.ts';
import { nextGuestbookMs } from './next-guestbook-ms.ts';
import { pendingBanKicks } from './pending-ban-kicks.ts';
import type { GuestbookContext } from './types.ts';

const keyOf = (n: number) => bytesToHex(schnorr.getPublicKey(new Uint8Array(32).fill(n))) as Pubkey;
const [owner, alice, bob, carol, oldPk, livePk] = [1, 2, 3, 4, 5, 6].map(keyOf) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];
const HOUR = 3_600_000;
const NOW = 1_000 * HOUR;
const SNAPSHOT = 'ab'.repeat(32);

const opened = ({ id, pubkey, ...rumor }: StreamRumor, streamPk: Pubkey = livePk): PlainRumor => ({
  ...rumor,
  rumorId: id,
  author: pubkey,
  createdAt: rumor.created_at,
  ms: rumorSendMs(rumor.created_at, rumor.tags),
  streamPk,
});

const context: GuestbookContext = {
  nowMs: NOW,
  canKick: (author) => author === owner,
  snapshotAuthorityOf: new Map([[livePk, owner]]),
  live: { pk: livePk, refounder: owner },
};

/** Relays answer in any order, and every device must come to the same result. */
function inEveryOrder<Item>(items: readonly Item[]): Item[][] {
  if (items.length < 2) return [[...items]];
  return items.flatMap((item, index) => inEveryOrder(items.toSpliced(index, 1)).map((rest) => [item, ...rest]));
}

test('the latest entry decides a member’s state, in whatever order entries arrive', () => {
  const facts = [
    opened(buildJoinRumor(alice, 10, { creator: owner, label: 'Friends' })),
    opened(buildLeaveRumor(alice, 10)),
    opened(buildJoinRumor(bob, 20)),
    opened(buildKickRumor(owner, bob, 30)),
    opened(buildKickRumor(bob, carol, 40)),
    opened(buildJoinRumor(carol, 30)),
  ];
  const tie = facts.slice(0, 2).toSorted((a, b) => (a.rumorId < b.rumorId ? -1 : 1))[0];
  for (const rumors of inEveryOrder(facts)) {
    const latest = latestGuestbookStates(rumors, context);
    expect([alice, bob, carol].map((member) => latest.get(member)?.state)).toEqual([tie?.content, 'kick', 'join']);
    const history = guestbookHistory(rumors, context);
    expect([alice, bob, carol].map((member) => history.get(member)?.at(-1))).toEqual(
      [alice, bob, carol].map((member) => latest.get(member)),
    );
  }
  const [join] = guestbookHistory(facts.slice(0, 1), context).get(alice) ?? [];
  expect(join?.invite).toEqual({ creator: owner, label: 'Friends' });
});

test.each([
  ['counts an entry dated an hour ahead', opened(buildJoinRumor(alice, NOW + HOUR)), 1],
  ['ignores an entry dated more than an hour ahead', opened(buildJoinRumor(alice, NOW + HOUR + 1)), 0],
  ['ignores an entry in a plain seal', { ...opened(buildJoinRumor(alice, 5)), sealKind: 20014 as const }, 0],
  ['ignores an entry by a banned author', opened(buildJoinRumor(bob, 5)), 0],
  ['ignores a join with unknown content', { ...opened(buildJoinRumor(alice, 5)), content: 'hello' }, 0],
  [
    'ignores a kick of two members',
    {
      ...opened(buildKickRumor(owner, alice, 5)),
      tags: [
        ['p', alice],
        ['p', carol],
      ],
    },
    0,
  ],
  [
    'ignores a kick of an invalid key',
    { ...opened(buildKickRumor(owner, alice, 5)), tags: [['p', 'f'.repeat(64)]] },
    0,
  ],
  [
    'counts a kick of a key in capitals',
    { ...opened(buildKickRumor(owner, alice, 5)), tags: [['p', alice.toUpperCase()]] },
    1,
  ],
  [
    'ignores a snapshot by an author without authority',
    opened(buildSnapshotRumors(alice, [carol], SNAPSHOT, 5)[0]!),
    0,
  ],
  ['ignores a snapshot at another address', opened(buildSnapshotRumors(owner, [carol], SNAPSHOT, 5)[0]!, oldPk), 0],
  ['counts a snapshot', opened(buildSnapshotRumors(owner, [carol], SNAPSHOT, 5)[0]!), 1],
  [
    'ignores a snapshot part with a number above the part count',
    { ...opened(buildSnapshotRumors(owner, [carol], SNAPSHOT, 5)[0]!), tags: [['snap', SNAPSHOT, '2', '1']] },
    0,
  ],
])('latestGuestbookStates %s', (_, rumor, count) => {
  expect(latestGuestbookStates([rumor], { ...context, banned: new Set([bob]) }).size).toBe(count);
});

test('buildSnapshotRumors splits a snapshot into parts of 400, and an empty one has one part', () => {
  const members = Array.from({ length: 801 }, () => alice);
  const parts = buildSnapshotRumors(owner, members, SNAPSHOT, 5);
  expect(parts.map(({ content }) => (JSON.parse(content) as unknown[]).length)).toEqual([400, 400, 1]);
  expect(parts.map(({ tags }) => tags[0])).toEqual(['1', '2', '3'].map((part) => ['snap', SNAPSHOT, part, '3']));
  expect(buildSnapshotRumors(owner, [], SNAPSHOT, 5).map(({ content }) => content)).toEqual(['[]']);
});

test('while a new snapshot is incomplete, the previous one overrides joins under older roots', () => {
  const oldestPk = keyOf(9);
  const former = [
    { pk: oldPk, refounder: owner },
    { pk: oldestPk, refounder: owner },
  ];
  const listOf = (members: Pubkey[], ms: number) => buildSnapshotRumors(owner, members, SNAPSHOT, ms)[0]!;
  const half = buildSnapshotRumors(owner, Array<Pubkey>(401).fill(alice), SNAPSHOT, 300)[0]!;
  const rumors = [
    opened(listOf([alice], 100), oldPk),
    opened(buildJoinRumor(bob, 200), oldestPk),
    opened(buildJoinRumor(carol, 200), oldPk),
    opened(half),
  ];
  const latest = latestGuestbookStates(rumors, { ...context, former });
  expect([alice, bob, carol].map((member) => latest.get(member)?.state)).toEqual(['join', 'refounded', 'join']);
});

test('uncheckedSnapshotKeys returns a member of several snapshots once', () => {
  const [dan, eve] = [keyOf(7), keyOf(8)];
  const lists = [buildSnapshotRumors(owner, [dan, eve], SNAPSHOT, 5), buildSnapshotRumors(owner, [dan], SNAPSHOT, 9)];
  expect(uncheckedSnapshotKeys(lists.flat().map((part) => opened(part)))).toEqual([dan, eve].toSorted());
});

test('after a re-founding, only members in its snapshot or with a later join are members', () => {
  const [first, second] = buildSnapshotRumors(
    owner,
    [...Array.from({ length: 400 }, () => alice), alice],
    SNAPSHOT,
    100,
  );
  const before = [
    opened(buildJoinRumor(alice, 10), oldPk),
    opened(buildJoinRumor(bob, 10), oldPk),
    opened(buildJoinRumor(carol, 200), oldPk),
  ];
  const facts = [...before, opened(first!), opened(second!)];
  const statesOf = (rumors: readonly PlainRumor[]) => {
    const latest = latestGuestbookStates(rumors, context);
    return [alice, bob, carol].map((member) => latest.get(member)?.state);
  };
  for (const rumors of inEveryOrder(facts)) expect(statesOf(rumors)).toEqual(['join', 'refounded', 'refounded']);
  expect(statesOf(facts.slice(0, -1))).toEqual(['join', 'join', 'join']);
  expect(statesOf([...facts, opened(buildJoinRumor(bob, 101))])).toEqual(['join', 'join', 'refounded']);
  expect(refoundRejoinMs(facts, context, bob, owner)).toBe(100);
  expect(refoundRejoinMs(facts, context, alice, owner)).toBeUndefined();
  expect(refoundRejoinMs(facts, context, owner, owner)).toBeUndefined();

  const latest = latestGuestbookStates(facts, context);
  const refound = refoundSnapshot(facts, context);
  const membersWith = (posted: [Pubkey, number][], bannedAt?: [Pubkey, number][]) =>
    currentMembers(latest, new Map(posted), new Set(), new Map(bannedAt), refound);
  expect(membersWith([])).toEqual(new Set([alice]));
  expect(membersWith([[bob, 99]])).toEqual(new Set([alice]));
  expect(
    membersWith([
      [bob, 5_001],
      [owner, 5_001],
    ]),
  ).toEqual(new Set([alice, bob, owner]));
  expect(membersWith([[bob, 5_000]], [[bob, 5]])).toEqual(new Set([alice]));
});

test('a member’s own entry overrides a snapshot with the same time', () => {
  const [snapshot] = buildSnapshotRumors(owner, [alice, bob, carol], SNAPSHOT, 50);
  const left = [alice, bob, carol].map((member) => opened(buildLeaveRumor(member, 50)));
  for (const rumors of inEveryOrder([opened(snapshot!), ...left])) {
    const latest = latestGuestbookStates(rumors, context);
    expect([alice, bob, carol].map((member) => latest.get(member)?.state)).toEqual(['leave', 'leave', 'leave']);
  }
});

test('guestbook history distinguishes members who left from members who were kicked', () => {
  const history = guestbookHistory(
    [
      opened(buildJoinRumor(alice, 10)),
      opened(buildLeaveRumor(alice, 20)),
      opened(buildKickRumor(owner, alice, 30)),
      opened(buildJoinRumor(alice, 40)),
      opened(buildLeaveRumor(alice, 50)),
      opened(buildKickRumor(owner, bob, 60)),
    ],
    context,
  );
  expect([
    isJoined(history, alice),
    isOutAt(history, alice, 9),
    isOutAt(history, alice, 25),
    isOutAt(history, alice, 45),
  ]).toEqual([false, false, true, false]);
  expect([
    wasKickedSince(history, alice, 39),
    wasKickedSince(history, alice, 40),
    wasKickedSince(history, bob, 99),
  ]).toEqual([true, false, true]);
  expect([wasKickedAcross(history, alice, 0, 19), wasKickedAcross(history, alice, 0, 20)]).toEqual([false, true]);
  expect([
    firstKickedOutAfter(history, alice, 0),
    firstKickedOutAfter(history, alice, 35),
    firstKickedOutAfter(history, alice, 40),
  ]).toEqual([20, 35, undefined]);
});

const DAY = 86_400;
const timeoutContext = { nowMs: NOW, ownerHex: owner, mayTimeout: (author: Pubkey) => author === owner };

test('foldTimeouts uses a member’s newest time-out, limited to 28 days', () => {
  const secs = NOW / 1000;
  const facts = [
    opened(buildTimeoutRumor(owner, alice, secs + 3650 * DAY, NOW - 1000)),
    opened(buildTimeoutRumor(owner, bob, secs + DAY, NOW - 3000)),
    opened(buildTimeoutRumor(owner, bob, 0, NOW - 2000)),
    opened(buildTimeoutRumor(bob, carol, secs + DAY, NOW)),
    opened(buildTimeoutRumor(owner, owner, secs + DAY, NOW)),
    {
      ...opened(buildTimeoutRumor(owner, carol, 1, NOW)),
      tags: [
        ['p', carol],
        ['until', '18446744073709551616'],
      ],
    },
  ];
  for (const rumors of inEveryOrder(facts)) {
    const timeouts = foldTimeouts(rumors, timeoutContext);
    expect(timeouts.size).toBe(2);
    expect([timeouts.get(alice)?.until, timeouts.get(bob)?.until]).toEqual([secs - 1 + 28 * DAY, 0]);
  }
});

test.each([
  ['includes a message while the time-out runs', 15_000, 16_000, true],
  ['includes a message at the start of the time-out', 10_000, 16_000, true],
  ['excludes a message from before the time-out', 9_999, 16_000, false],
  ['excludes a message at the end of the time-out', 20_000, 16_000, false],
  ['excludes all messages once the time-out has ended', 15_000, 20_000, false],
])('isWithinActiveTimeout %s', (_, ms, nowMs, within) => {
  expect(isWithinActiveTimeout({ fromSecs: 10, until: 20 }, ms, nowMs)).toBe(within);
});

const nicknameContext = {
  nowMs: NOW,
  mayName: (author: Pubkey, target: Pubkey) => author === target || author === owner,
};

test('foldNicknames uses a member’s newest nickname, without invisible characters', () => {
  const facts = [
    opened(buildNicknameRumor(alice, alice, 'Al', 10)),
    opened(buildNicknameRumor(alice, alice, `\u202e Ali\u200bce ${'x'.repeat(40)}`, 20)),
    opened(buildNicknameRumor(bob, alice, 'Fool', 30)),
    opened(buildNicknameRumor(bob, bob, 'Bob', 10)),
    opened(buildNicknameRumor(owner, bob, '', 20)),
    opened(buildNicknameRumor(carol, carol, 'two\nlines', 20)),
    opened(buildNicknameRumor(carol, carol, '\u200b', 10)),
  ];
  for (const rumors of [facts, facts.toReversed()]) {
    const nicknames = foldNicknames(rumors, nicknameContext);
    expect([...nicknames].map(([member, { nick, ms }]) => [member, nick, ms])).toEqual([
      [alice, `Alice ${'x'.repeat(23)}`, 20],
    ]);
  }
});

test('during a time-out, a member has the latest nickname given by others', () => {
  const own = opened(buildNicknameRumor(alice, alice, 'Queen', 20));
  const given = opened(buildNicknameRumor(owner, alice, 'Alice', 10));
  const nickAt = (nowMs: number) =>
    latestNicknames([own, given], { ...nicknameContext, nowMs, timeouts: new Map([[alice, { until: 100 }]]) }).get(
      alice,
    )?.nick;
  expect([nickAt(99_999), nickAt(100_000)]).toEqual(['Alice', 'Queen']);
});

test.each([
  ['  Ana  ', 'Ana'],
  ['', ''],
  ['🦭'.repeat(32), '🦭'.repeat(32)],
  ['x'.repeat(33), undefined],
  ['a\tb', undefined],
])('normalizeNicknameInput(%j)', (text, nick) => expect(normalizeNicknameInput(text)).toBe(nick));

test('nicknameToCarry returns the nickname unless the new root’s guestbook already has it', () => {
  const old = opened(buildNicknameRumor(alice, alice, 'Ana', 10), oldPk);
  const carry = (more: PlainRumor[], mayName = nicknameContext.mayName) =>
    nicknameToCarry([old, ...more], { ...nicknameContext, mayName, me: alice, livePk });
  expect(carry([])).toEqual({ nick: 'Ana', ms: 10 });
  expect(carry([opened(buildNicknameRumor(alice, alice, 'Older', 5))])).toEqual({ nick: 'Ana', ms: 10 });
  expect(carry([opened(buildNicknameRumor(alice, alice, 'Ana', 5))])).toBeUndefined();
  expect(carry([opened(buildNicknameRumor(alice, alice, '', 20))])).toBeUndefined();
  expect(carry([], () => false)).toBeUndefined();
});

test.each([
  ['now', [], NOW],
  ['the time right after the latest valid entry', [NOW + 500], NOW + 501],
  ['at most an hour ahead', [NOW + 2 * HOUR], NOW + HOUR],
])('nextGuestbookMs returns %s', (_, times, ms) => {
  const rumors = times.map((time) => opened(buildTimeoutRumor(owner, alice, 1, time)));
  const ignored = [buildTimeoutRumor(bob, alice, 1, NOW + 900), buildTimeoutRumor(owner, bob, 1, NOW + 900)].map(
    (rumor) => opened(rumor),
  );
  const next = nextGuestbookMs(
    [...rumors, ...ignored],
    GUESTBOOK_TIMEOUT_KIND,
    alice,
    (author) => author === owner,
    NOW,
  );
  expect(next).toBe(ms);
});

test('pendingBanKicks returns unbanned members who have not posted since the ban', async () => {
  const latest = latestGuestbookStates(
    [alice, bob, carol].map((member) => opened(buildJoinRumor(member, 10))),
    context,
  );
  const bannedAt = new Map([
    [alice, 5],
    [bob, 5],
    [carol, 5],
    [owner, 5],
  ]);
  const postedSince = async (member: Pubkey) => {
    if (member === carol) throw new Error('the store is closed');
    return false;
  };
  const kicks = (posted: [Pubkey, number][]) =>
    pendingBanKicks({ banned: new Set([bob]), bannedAt }, latest, new Map(posted), postedSince, NOW);
  expect(await kicks([])).toEqual([{ pk: alice, ms: 5000 }]);
  expect(await kicks([[alice, 5001]])).toEqual([]);
});

const bytes = (n: number) => new Uint8Array(32).fill(n);
const community: Community = {
  id: bytes(7),
  idHex: bytesToHex(bytes(7)) as CommunityId,
  owner,
  ownerSalt: bytes(0),
  root: bytes(9),
  rootEpoch: 2n,
  heldRoots: [
    { epoch: 2n, key: bytes(9), refounder: alice },
    { epoch: 1n, key: bytes(8) },
    { epoch: 0n, key: bytes(7) },
  ],
  privateChannels: [],
  relays: [],
  name: 'Harbour',
};

test('guestbookAuthorityMap gives each re-founding its own snapshot author, and the first root none', () => {
  const { authorityOf, live } = guestbookAuthorityMap(community);
  expect(live.refounder).toBe(alice);
  expect([...authorityOf.values()].toSorted()).toEqual([owner, alice].toSorted());
  expect(guestbookAuthorityMap({ ...community, refounder: bob }).live.refounder).toBe(bob);
  const founded = { ...community, rootEpoch: 0n, root: bytes(7), heldRoots: [{ epoch: 0n, key: bytes(7) }] };
  expect(guestbookAuthorityMap(founded)).toMatchObject({ authorityOf: new Map(), live: { pk: expect.any(String) } });
});

test('withNewcomers adds members who joined under the current root', () => {
  const { live } = guestbookAuthorityMap(community);
  const rumors = [opened(buildJoinRumor(bob, NOW), live.pk), opened(buildJoinRumor(carol, NOW), oldPk)];
  const given = withNewcomers(new Map([[alice, 0n]]), community, rumors);
  expect([alice, bob, carol].map((member) => given.has(member))).toEqual([true, true, false]);
});

beforeEach(clearGuestbookExtras);

test('loadGuestbookExtras is cached until the store changes or a time-out ends', async () => {
  const secs = NOW / 1000;
  const { pk } = guestbookAuthorityMap(community).live;
  const rumors = [
    opened(buildTimeoutRumor(owner, alice, secs + 60, NOW - 1000), oldPk),
    opened(buildNicknameRumor(owner, bob, 'Bob', 10), pk),
    opened(buildNicknameRumor(owner, carol, 'Carol', 10), oldPk),
  ];
  const loadRumors = vi.fn<() => Promise<PlainRumor[]>>(async () => rumors);
  const state = controlStateWith({ ownerHex: owner });
  const load = (revision: number, nowMs: number) =>
    loadGuestbookExtras(community, state, { revision, loadRumors }, nowMs);
  const running = { timeouts: [{ pk: alice, fromSecs: secs - 1, until: secs + 60 }], nicknames: { [bob]: 'Bob' } };
  expect([await load(1, NOW), await load(1, NOW + 59_999), loadRumors.mock.calls.length]).toEqual([
    running,
    running,
    1,
  ]);
  expect(await load(1, NOW + 60_000)).toEqual({ ...running, timeouts: [] });
  loadRumors.mockRejectedValueOnce(new Error('the store is closed'));
  expect(await load(2, NOW)).toEqual({ timeouts: [], nicknames: {} });
  expect(await load(2, NOW)).toEqual(running);
});
