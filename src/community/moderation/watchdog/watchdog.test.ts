import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import type { Community, ControlEdition, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { controlScopeNames } from '#src/community/sync/control/planes/plane-scope.ts';
import { setControlStatus } from '#src/community/sync/control/planes/plane-status.ts';
import { findTimeTravelers } from './find-time-travelers.ts';
import { describeAttempts, isControlFlood, suspiciousControlActors } from './suspicious-actors.ts';
import { findTrouble } from './use-control-plane-watchdog.ts';
import { lowerWatchdogMark, parseWatchdogMark } from './watchdog-marks.ts';

const COMMUNITY = new Uint8Array(32).fill(7);
const [OWNER, MALLORY] = ['0', 'a'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];
const idOf = (id: number) => new Uint8Array(32).fill(id);
const entry = (id: number, vsk: string, createdAt: number, author = MALLORY) =>
  ({
    author,
    vsk,
    createdAt,
    rumorId: idOf(id),
    entityId: idOf(99),
    selfHash: idOf(id),
    opened: { rumorId: bytesToHex(idOf(id)) },
  }) as unknown as ControlEdition;
const stateWith = (headEditions: readonly (readonly [string, { createdAt: number }])[] = []) =>
  ({
    ownerHex: OWNER,
    roster: { roles: [], grants: [] },
    banned: new Set(),
    bannedAt: new Map(),
    headEditions: new Map(headEditions.map(([id, head]) => [id, { ...head, rumorId: idOf(200) }])),
  }) as unknown as ControlState;
const many = (count: number, vsk: string) => Array.from({ length: count }, (_, at) => entry(at + 1, vsk, 1_000 + at));
const noise = (count: number) =>
  many(count, '').map(
    ({ author, createdAt }, at) => ({ author, createdAt, rumorId: `noise ${at}` }) as unknown as PlainRumor,
  );
const roleLoss = [bytesToHex(grantEntityId(COMMUNITY, new Uint8Array(32).fill(0xaa))), { createdAt: 1_000 }] as const;

test.each<[string, readonly ControlEdition[], readonly PlainRumor[], ControlState, string]>([
  [
    'one change of the settings without the permission',
    [entry(1, '0', 1_000)],
    [],
    stateWith(),
    '1 community setting change',
  ],
  ['a change by the owner', [entry(1, '0', 1_000, OWNER)], [], stateWith(), ''],
  ['a change from before its author lost a role', [entry(1, '0', 1_000)], [], stateWith([roleLoss]), ''],
  ['19 changes of invite links', many(19, '8'), [], stateWith(), ''],
  ['20 changes of invite links', many(20, '8'), [], stateWith(), '20 invite link changes'],
  ['19 unrecognised events', [], noise(19), stateWith(), ''],
  ['20 unrecognised events', [], noise(20), stateWith(), '20 unrecognised events'],
  [
    'two unrecognised events by the author of a forbidden ban',
    [entry(1, '4', 1_000)],
    noise(2),
    stateWith(),
    '1 ban, 2 unrecognised events',
  ],
])('suspiciousControlActors for %s', (_, editions, opened, state, attempts) => {
  const actors = suspiciousControlActors(editions, state, COMMUNITY, { opened });
  expect(actors.map((actor) => describeAttempts(actor.attempts)).join()).toBe(attempts);
});

test('suspiciousControlActors ignores editions under former keys', () => {
  const [old, now] = [entry(1, '4', 1_000), entry(2, '4', 1_001)];
  const present = new Set([now.opened.rumorId]);
  const attempts = suspiciousControlActors([old, now], stateWith(), COMMUNITY, { opened: noise(20), present });
  expect(attempts.map((actor) => describeAttempts(actor.attempts))).toEqual(['1 ban']);
});

test('isControlFlood returns true for 20 events within five minutes', () => {
  const spread = (stepSecs: number) => Array.from({ length: 20 }, (_, index) => index * stepSecs);
  expect(isControlFlood(spread(15))).toBe(true);
  expect(isControlFlood(spread(16))).toBe(false);
});

test('findTimeTravelers returns authors more than a minute ahead, with their furthest message', () => {
  const post = (author: Pubkey, aheadMs: number, content = '') => ({ author, ms: 5_000 + aheadMs, content });
  const posts = [post(MALLORY, 61_000), post(MALLORY, 90_000, ' far \n off '), post(OWNER, 60_000)];
  const found = findTimeTravelers(posts, 5_000, undefined);
  expect(found).toEqual([{ author: MALLORY, aheadMs: 90_000, count: 2, sample: 'far off' }]);
});

test.each([
  [undefined, { at: 0, unreadable: 0, flooded: false }],
  [12, { at: 12, unreadable: 0, flooded: false }],
  [
    { at: 'x', unreadable: 3, flooded: 1 },
    { at: 0, unreadable: 3, flooded: false },
  ],
])('parseWatchdogMark(%o)', (stored, mark) => expect(parseWatchdogMark(stored)).toEqual(mark));

test.each([
  ['lowers the number of unreadable events', [20, true], [5, true, true], [5, true]],
  ['clears a flood that has ended', [20, true], [30, false, true], [20, false]],
  ['does not add a flood that has just begun', [20, false], [5, true, true], [5, false]],
  ['returns undefined if nothing is lower', [20, true], [30, true, true], undefined],
  ['returns undefined until the relays are read', [20, true], [0, false, false], undefined],
] as const)('lowerWatchdogMark %s', (_, [known, wasFlooded], [unreadable, flooded, isRead], lowered) =>
  expect(lowerWatchdogMark({ at: 1, unreadable: known, flooded: wasFlooded }, { unreadable, flooded, isRead })).toEqual(
    lowered && { at: 1, unreadable: lowered[0], flooded: lowered[1] },
  ),
);

test('findTrouble keeps its result while the relays are read again', () => {
  const community = {
    id: COMMUNITY,
    idHex: 'c',
    relays: ['wss://relay.example'],
    rootEpoch: 0n,
  } as unknown as Community;
  const [scope = ''] = controlScopeNames(community);
  const atSecs = nowSeconds();
  const rumors = noise(20).map((rumor) => ({ ...rumor, tags: [], createdAt: atSecs }));
  const state = stateWith();
  const read = { isReached: true, isTruncated: false, junkCount: 0 };
  const find = (version: number) => findTrouble(community, state, rumors, 0, version);

  expect(find(0).actors).toEqual([]);
  setControlStatus(scope, read);
  const found = find(1);
  expect(found.actors).toHaveLength(1);
  setControlStatus(scope, undefined);
  expect(find(2)).toBe(found);
  setControlStatus(scope, read);
  expect(find(3)).toBe(found);
  setControlStatus(scope, { ...read, isTruncated: true });
  expect(find(4)).toMatchObject({ flooded: true, actors: [] });
});
