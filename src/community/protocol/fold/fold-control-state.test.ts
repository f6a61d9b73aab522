import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, describe, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { CommunityFixture, idOf, keyOf } from '../editions/community.fixture.ts';
import { floorOf } from '../editions/edition-floor.ts';
import { clearControlEditionMemos } from '../editions/opened-editions.ts';
import { controlSnapshotHints } from '../editions/snapshot-hints.ts';
import { EDITION } from '../kinds.ts';
import { serializeGrant } from '../roster/grant-content.ts';
import { PERMISSIONS as P, STAFF_PERMISSIONS } from '../roster/permissions.ts';
import { serializeEveryone, serializeRoleDeletion, serializeRoleV1, serializeRoleV2 } from '../roster/role-content.ts';
import { serializeTenure } from '../roster/tenure-content.ts';
import type { ControlEdition, ControlState, Hex64 } from '../types.ts';
import { emptyWriterLog } from '../writers/writer-log.ts';
import { appendWriterEntry } from '../writers/change-writer-log.ts';
import { serializeWriterLog } from '../writers/writer-log-content.ts';
import { foldControlState } from './fold-control-state.ts';
import type { FoldHints } from './fold-pass.ts';
import { currentPause } from './pause-signal.ts';
import { maxVersionAt } from './reached-versions.ts';

beforeEach(clearControlEditionMemos);

const [owner, admin, moderator, member, other] = ['0', '1', '2', '3', '4'].map(keyOf) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];
const CHANNEL = idOf('c');
const NOW = 1_800_000_000_000;

/** A community with an owner, an admin above a moderator, and members. @everyone may create invites. */
class Town extends CommunityFixture {
  constructor(isRanked = true) {
    super(isRanked);
    if (isRanked) this.write(owner, EDITION.role, this.ids.everyone, serializeEveryone(P.CREATE_INVITE));
    this.role(owner, idOf('a'), 1, STAFF_PERMISSIONS);
    this.role(owner, idOf('b'), 2, P.BAN | P.MANAGE_CHANNELS);
    this.grant(owner, admin, idOf('a'));
    this.grant(owner, moderator, idOf('b'));
  }

  role(author: Pubkey, roleId: Hex64, position: number, permissions: bigint): ControlEdition {
    const role = { roleId, name: `role ${position}`, position, rank: String(position), permissions, color: 0 };
    if (this.isRanked) return this.write(author, EDITION.role, roleId, serializeRoleV2(role));
    return this.write(author, EDITION.legacyRole, roleId, serializeRoleV1({ ...role, scope: { kind: 'server' } }));
  }

  grant(author: Pubkey, to: Pubkey, ...roleIds: Hex64[]): ControlEdition {
    return this.write(author, EDITION.grant, this.ids.grant(to), serializeGrant({ member: to, roleIds }));
  }

  ban(author: Pubkey, ...members: string[]): ControlEdition {
    return this.write(author, EDITION.banList, this.ids.banList, JSON.stringify(members));
  }

  channel(author: Pubkey, name: string, more: object = {}): ControlEdition {
    return this.write(author, EDITION.channel, CHANNEL, JSON.stringify({ name, private: false, ...more }));
  }

  rename(author: Pubkey, name: string): ControlEdition {
    return this.write(author, EDITION.metadata, this.ids.community, JSON.stringify({ name }));
  }

  foldAt(ms: number, last?: ControlState): ControlState {
    return this.fold(this.editions, last, undefined, ms);
  }

  fold(
    editions: readonly ControlEdition[] = this.editions,
    last?: ControlState,
    hints?: FoldHints,
    ms = nowMs(),
  ): ControlState {
    return foldControlState(
      editions,
      this.communityId,
      owner,
      ms,
      last?.heads,
      undefined,
      hints ?? controlSnapshotHints(last),
    );
  }
}

const rolesOf = ({ roster }: ControlState, who: Pubkey) => roster.grants.find((grant) => grant.member === who)?.roleIds;
const channelName = (state: ControlState) => state.channels.get(CHANNEL)?.name;

describe.each([
  ['ranked', true],
  ['legacy', false],
])('the roster of a %s community', (_, isRanked) => {
  test('rights are handed down, and never sideways or up', () => {
    const town = new Town(isRanked);
    town.role(admin, idOf('d'), 3, P.PIN_MESSAGES);
    town.grant(admin, member, idOf('d'));
    // The moderator may not grant roles. The admin may not grant roles of its own rank or permissions that it lacks.
    town.grant(moderator, other, idOf('d'));
    town.grant(admin, admin, idOf('a'), idOf('b'));
    town.role(admin, idOf('e'), 4, P.SPEAK);
    const state = town.fold();
    expect(rolesOf(state, member)).toEqual([idOf('d')]);
    expect([rolesOf(state, other), rolesOf(state, admin)]).toEqual([undefined, [idOf('a')]]);
    expect(state.roster.roles.map(({ roleId }) => roleId.charAt(0)).sort()).toEqual(['a', 'b', 'd']);
    expect(state.rankedRoster ?? false).toBe(isRanked);
  });

  test('a forged or outdated citation gives nothing', () => {
    const town = new Town(isRanked);
    town.rename(owner, 'harbour');
    const cited = town.citationOf(admin);
    town.write(member, EDITION.metadata, town.ids.community, '{"name":"mine"}', { fields: { authority: cited } });
    const ahead = cited && { ...cited, version: 7n };
    town.write(admin, EDITION.metadata, town.ids.community, '{"name":"mine"}', { fields: { authority: ahead } });
    expect(town.fold().metadata?.name).toBe('harbour');
    town.rename(admin, 'port');
    expect(town.fold().metadata?.name).toBe('port');
    town.grant(owner, admin);
    expect(town.fold().metadata?.name).toBe('harbour');
  });

  test('whoever has lost a role can’t undo what others have changed by writing what doesn’t count', () => {
    const town = new Town(isRanked);
    town.grant(admin, moderator);
    town.role(moderator, idOf('a'), 1, 0n);
    expect(rolesOf(town.fold(), moderator) ?? []).toEqual([]);
    // A lower rank doesn't gain rights when a higher one is refused.
    const other = new Town(isRanked);
    other.role(owner, idOf('b'), 2, STAFF_PERMISSIONS);
    other.role(admin, idOf('a'), 3, STAFF_PERMISSIONS);
    other.grant(moderator, admin);
    other.grant(moderator, member, idOf('a'));
    const state = other.fold();
    expect([rolesOf(state, admin), rolesOf(state, member)]).toEqual([[idOf('a')], undefined]);
  });

  test('at most 100 roles', () => {
    const town = new Town(isRanked);
    for (let index = 0; index < 100; index++) town.role(owner, String(index).padStart(64, '0'), 9, 0n);
    const { roles } = town.fold().roster;
    expect([roles.length, roles.some(({ roleId }) => roleId === idOf('b'))]).toEqual([100, false]);
  });
});

describe('ranked rosters', () => {
  test('the permissions of @everyone count only from someone entitled', () => {
    const town = new CommunityFixture(true);
    town.write(member, EDITION.role, town.ids.everyone, serializeEveryone(P.BAN));
    expect(foldControlState(town.editions, town.communityId, owner, nowMs()).rankedRoster).toBeUndefined();
  });

  test.each([
    ['beyond 64 bits', 2n ** 64n + 1n],
    ['as high as counts at all', maxVersionAt(NOW)],
  ])('after a version %s there is a next one', (_, version) => {
    const town = new Town();
    town.role(owner, idOf('d'), 3, 0n);
    const role = serializeRoleV2({ roleId: idOf('d'), name: 'for ever', rank: '3', permissions: 0n, color: 0 });
    town.write(admin, EDITION.role, idOf('d'), role, { fields: { version } });
    const nameIn = ({ roster }: ControlState) => roster.roles.find(({ roleId }) => roleId === idOf('d'))?.name;
    const grabbed = town.foldAt(NOW);
    town.role(owner, idOf('d'), 3, 0n);
    const names = [grabbed, town.foldAt(NOW + 1), town.foldAt(NOW + 1, grabbed)].map(nameIn);
    expect(names).toEqual(['for ever', 'role 3', 'role 3']);
  });

  test('a version that nobody can have reached takes no role and no ban list from the others', () => {
    const town = new Town();
    const fields = { version: maxVersionAt(NOW + 60_000) };
    town.write(admin, EDITION.role, idOf('b'), serializeRoleDeletion(idOf('b')), { fields });
    town.write(admin, EDITION.banList, town.ids.banList, '[]', { fields });
    const { heads, incomplete } = town.foldAt(NOW);
    expect([heads.get(idOf('b'))?.version, heads.has(town.ids.banList), incomplete.size]).toEqual([1n, false, 0]);
    town.write(owner, EDITION.banList, town.ids.banList, JSON.stringify([member]), { after: null });
    expect([...town.foldAt(NOW).banned]).toEqual([member]);
  });

  test('channels keep the old rules that the owner exempted at first', () => {
    const town = new CommunityFixture(true);
    town.write(owner, EDITION.role, town.ids.everyone, serializeEveryone(0n, [CHANNEL]));
    town.write(owner, EDITION.role, town.ids.everyone, serializeEveryone(0n));
    const { roster } = foldControlState(town.editions, town.communityId, owner, nowMs());
    expect(roster.legacyChannels).toEqual([CHANNEL]);
  });

  // If the deletion is vouched for, it removes the role that vouched for it. The fold stops after as many passes as
  // there are entities, so members agree; a thousand more entities mustn't block devices for minutes.
  test.each([
    ['gone', 0],
    ['there', 1],
    ['gone', 1_000],
  ])('a role whose deletion refutes itself is %s with %i roles more', (outcome, more) => {
    const town = new Town();
    const forged = { entityId: new Uint8Array(32), version: 1n, editionHash: new Uint8Array(32) };
    const deletion = town.write(admin, EDITION.role, idOf('b'), serializeRoleDeletion(idOf('b')), {
      fields: { authority: forged },
    });
    const heads = [bytesToHex(deletion.selfHash)];
    town.role(owner, idOf('b'), 2, STAFF_PERMISSIONS);
    const sealed = [{ rank: '3', permissions: STAFF_PERMISSIONS, heads }];
    town.write(moderator, EDITION.tenure, town.ids.tenure(admin, moderator), serializeTenure(admin, sealed));
    for (let index = 0; index < more; index++) town.role(moderator, String(index).padStart(64, '0'), 5, 0n);
    const hasRole = town.fold().roster.roles.some(({ roleId }) => roleId === idOf('b'));
    expect(hasRole ? 'there' : 'gone').toBe(outcome);
  });

  test('what an admin did stays after a ban if somebody vouches for it, and nobody vouches for themselves', () => {
    const town = new Town();
    const channel = town.channel(admin, 'square');
    const vouchFor = (sealer: Pubkey) => {
      const sealed = [{ rank: '1', permissions: STAFF_PERMISSIONS, heads: [bytesToHex(channel.selfHash)] }];
      return town.write(sealer, EDITION.tenure, town.ids.tenure(admin, sealer), serializeTenure(admin, sealed));
    };
    vouchFor(admin);
    town.ban(owner, admin);
    expect(channelName(town.fold())).toBeUndefined();
    vouchFor(owner);
    expect(channelName(town.fold())).toBe('square');
  });
});

describe('bans', () => {
  test('a list bans whom its author outranks, and marks when', () => {
    const town = new Town();
    const { createdAt } = town.ban(moderator, owner, admin, 'nonsense', member.toUpperCase(), other);
    const state = town.fold();
    expect([...state.banned].sort()).toEqual([member, other]);
    expect(state.bannedAt.get(member)).toBe(createdAt);
  });

  test('a banned moderator neither lifts the ban nor bans others', () => {
    const town = new Town();
    town.ban(admin, other);
    town.ban(admin, moderator);
    town.ban(moderator, member);
    // Nor with lists from before the ban, one of which is bound to have the smallest id of all first versions.
    for (let createdAtSecs = 1; createdAtSecs <= 20; createdAtSecs++) {
      town.write(moderator, EDITION.banList, town.ids.banList, '[]', { after: null, fields: { createdAtSecs } });
    }
    expect([...town.fold().banned]).toEqual([moderator]);
  });

  test('nobody counts as having been banned by a rival list of somebody who is banned', () => {
    const town = new Town();
    const first = town.ban(admin, other);
    const rival = (after: ControlEdition | null) =>
      town.write(moderator, EDITION.banList, town.ids.banList, JSON.stringify([member]), { after });
    // The list counts until the ban is known.
    rival(first);
    const before = town.fold();
    const list = town.write(admin, EDITION.banList, town.ids.banList, JSON.stringify([moderator]), { after: first });
    rival(null);
    const marks = [
      [other, first.createdAt],
      [moderator, list.createdAt],
    ];
    expect([town.fold(), town.fold(town.editions, before)].map(({ bannedAt }) => [...bannedAt])).toEqual([
      marks,
      marks,
    ]);
    // Editions that others have built on are kept.
    const town2 = new Town();
    const lifted = town2.ban(moderator, member);
    town2.ban(admin, moderator);
    expect(town2.fold().bannedAt.get(member)).toBe(lifted.createdAt);
  });

  test.each([true, false])(
    'a banned admin doesn’t come back by a friend whom the admin has given a role (ranked: %s)',
    (isRanked) => {
      const town = new Town(isRanked);
      town.ban(owner, admin);
      town.grant(admin, other, idOf('b'));
      town.ban(other);
      expect([...town.fold().banned]).toEqual([admin]);
      town.ban(other, member);
      expect([...town.fold().banned]).toEqual([admin]);
    },
  );

  /** The moderator and `other` have the same rank, so neither may ban the other. */
  const townOfEquals = (isRanked: boolean): Town => {
    const town = new Town(isRanked);
    town.grant(owner, other, idOf('b'));
    return town;
  };

  test.each([true, false])('a ban stays when somebody without a right to it bans others (ranked: %s)', (isRanked) => {
    const town = townOfEquals(isRanked);
    town.ban(admin, moderator);
    town.ban(other, moderator, member);
    expect([...town.fold().banned].sort()).toEqual([moderator, member]);
    town.ban(admin, member);
    town.ban(other, moderator, member);
    expect([...town.fold().banned]).toEqual([member]);
  });

  test.each([true, false])('nobody renews a ban by continuing the list from before it was lifted (%s)', (isRanked) => {
    const town = townOfEquals(isRanked);
    const ban = town.ban(owner, admin);
    town.ban(owner);
    const names = JSON.stringify([admin]);
    const first = town.write(other, EDITION.banList, town.ids.banList, names, { after: ban });
    town.write(other, EDITION.banList, town.ids.banList, names, { after: first });
    const state = town.fold();
    expect([state.heads.get(town.ids.banList)?.version, state.banned.size]).toEqual([3n, 0]);
  });

  test('the first two lists may be written at the same time', () => {
    const town = new Town();
    for (let createdAtSecs = 1; createdAtSecs <= 5; createdAtSecs++) {
      const rival = { after: null, fields: { createdAtSecs } };
      town.write(moderator, EDITION.banList, town.ids.banList, JSON.stringify([other]), rival);
    }
    town.write(admin, EDITION.banList, town.ids.banList, JSON.stringify([member]), { after: null });
    town.ban(admin, member, other);
    expect([...town.fold().banned].sort()).toEqual([member, other]);
    town.ban(owner, member, other, admin);
    expect([...town.fold().banned].sort()).toEqual([admin, member, other]);
  });

  test('what others made of a banned admin’s work stays', () => {
    const town = new Town();
    town.rename(owner, 'harbour');
    town.rename(admin, 'my harbour');
    town.rename(owner, 'our harbour');
    town.ban(owner, admin);
    const state = town.fold();
    expect([state.metadata?.name, rolesOf(state, admin)]).toEqual(['our harbour', undefined]);
  });

  test('a list bans 500 members at most', () => {
    const town = new Town();
    town.ban(owner, ...Array.from({ length: 600 }, (_, index) => String(index + 1).padStart(64, '0')));
    expect(town.fold().banned.size).toBe(500);
  });
});

describe('channels', () => {
  test('once deleted, a channel stays deleted', () => {
    const town = new Town();
    town.channel(owner, 'square');
    const deletion = town.channel(moderator, 'square', { deleted: true });
    town.channel(owner, 'market');
    const state = town.fold();
    expect(state.channels.get(CHANNEL)).toMatchObject({ name: 'market', deleted: true });
    expect(state.headEditions.get(CHANNEL)).toBe(deletion);
  });

  test('a head that nobody can read leaves the name before it', () => {
    const town = new Town();
    town.channel(owner, 'square');
    town.write(owner, EDITION.channel, CHANNEL, 'nonsense');
    const state = town.fold();
    expect([channelName(state), state.heads.get(CHANNEL)?.version]).toEqual(['square', 2n]);
  });

  test('nobody can hide a channel, or take its place, with lists under its id', () => {
    const town = new Town();
    town.channel(owner, 'square');
    town.write(member, EDITION.inviteLinks, CHANNEL, '[]');
    town.write(admin, EDITION.pins, CHANNEL, '[]');
    const state = town.fold();
    expect([channelName(state), state.heads.get(CHANNEL)?.vsk]).toEqual(['square', EDITION.channel]);
    // A channel can't use the id of another entity either.
    town.write(moderator, EDITION.channel, town.ids.grant(admin), '{"name":"trap","private":false}');
    expect(town.fold().channels.size).toBe(1);
  });

  test('of 101 categories the last one goes', () => {
    const town = new Town();
    const ids = Array.from({ length: 101 }, (_, index) => String(index).padStart(64, '0'));
    for (const id of ids) town.write(owner, EDITION.category, id, '{"name":"a"}');
    expect([...(town.fold().categories?.keys() ?? [])]).toEqual(ids.sort().slice(0, 100));
  });
});

test.each([
  [
    'ends when it says',
    { paused: true, until: 1_700_001_000 },
    { since: 1_700_000_005, until: 1_700_001_000, by: moderator },
  ],
  ['has ended', { paused: true, until: 1_700_000_100 }, undefined],
  ['would last too long', { paused: true, until: 1_800_000_000 }, undefined],
  ['is over', { paused: false }, undefined],
])('a pause that %s', (_, signal, pause) => {
  const town = new Town();
  town.write(moderator, EDITION.signal, town.ids.pause, JSON.stringify(signal));
  expect(currentPause(town.fold(), 1_700_000_500)).toEqual(pause);
});

describe('writer logs', () => {
  const empty = emptyWriterLog(CHANNEL as ChannelId);
  const opened = (atSecs: number, log = empty) => appendWriterEntry(log, atSecs * 1000, { kind: 'open' }) ?? empty;
  const foldAt = (town: Town, secs: number) => foldControlState(town.editions, town.communityId, owner, secs * 1000);
  const write = (town: Town, log: typeof empty, createdAtSecs: number, author = owner) =>
    town.write(author, EDITION.writerLog, town.ids.writers(CHANNEL), serializeWriterLog(log), {
      fields: { createdAtSecs },
    });

  test('a log can be continued and not rewritten', () => {
    const town = new Town();
    const first = opened(1_700_000_100);
    write(town, first, 1_700_000_100);
    write(town, opened(1_700_000_300, opened(1_700_000_200, first)), 1_700_000_300);
    expect(foldAt(town, 1_700_001_000).writers?.get(CHANNEL)?.entries).toHaveLength(1);
    town.write(owner, EDITION.writerLog, town.ids.writers(CHANNEL), serializeWriterLog(opened(1_700_000_200, first)), {
      after: town.editions.at(-2) ?? null,
      fields: { createdAtSecs: 1_700_000_200 },
    });
    expect(foldAt(town, 1_700_001_000).writers?.get(CHANNEL)?.entries).toHaveLength(2);
  });

  test.each<[string, (town: Town) => void]>([
    ['is banned', (town) => town.ban(owner, admin)],
    ['has lost the role for it', (town) => town.grant(owner, admin)],
  ])('a log goes on when a member who wrote in it %s', (_, removeAdmin) => {
    const town = new Town();
    const first = opened(1_700_000_100);
    const second = opened(1_700_000_200, first);
    write(town, first, 1_700_000_100);
    write(town, second, 1_700_000_200, admin);
    write(town, opened(1_700_000_300, second), 1_700_000_300);
    removeAdmin(town);
    expect(foldAt(town, 1_700_001_000).writers?.get(CHANNEL)?.entries).toHaveLength(3);
  });

  test('nobody undoes what came after their entry by dating it anew', () => {
    const town = new Town();
    const first = opened(1_700_000_100);
    const second = opened(1_700_000_200, first);
    write(town, first, 1_700_000_100);
    write(town, second, 1_700_000_200, admin);
    write(town, opened(1_700_000_300, second), 1_700_000_300);
    const [before = null] = town.editions.slice(-3);
    for (const createdAtSecs of [1, 2, 3, 4]) {
      town.write(admin, EDITION.writerLog, town.ids.writers(CHANNEL), serializeWriterLog(second), {
        after: before,
        fields: { createdAtSecs },
      });
    }
    expect(foldAt(town, 1_700_001_000).writers?.get(CHANNEL)?.entries).toHaveLength(3);
  });

  test('an entry from the future counts when the clock is within an hour of it', () => {
    const town = new Town();
    const at = 1_700_007_200;
    write(town, opened(at), at);
    expect(foldAt(town, at - 7_200).writers?.size).toBe(0);
    expect(foldAt(town, at - 3_601).writers?.size).toBe(0);
    expect(foldAt(town, at - 3_600).writers?.size).toBe(1);
  });
});

describe('when editions are missing', () => {
  test('a device stays where it was, and says what it lacks', () => {
    const town = new Town();
    town.rename(owner, 'a');
    town.rename(owner, 'b');
    town.channel(owner, 'square');
    town.ban(owner, member);
    const whole = town.fold();
    const { banList, community } = town.ids;
    clearControlEditionMemos();
    const partial = town.fold(
      town.editions.filter(
        ({ content, vsk }) => content !== '{"name":"b"}' && vsk !== EDITION.channel && vsk !== EDITION.banList,
      ),
      whole,
    );
    expect([partial.metadata, channelName(partial), [...partial.banned]]).toEqual([undefined, 'square', [member]]);
    expect([...partial.incomplete].sort()).toEqual([banList, community, CHANNEL].sort());
  });

  test('an edition that follows an unknown one is not shown, but noted', () => {
    const town = new Town();
    town.rename(owner, 'a');
    const missing = town.rename(owner, 'b');
    town.rename(owner, 'c');
    const state = town.fold(town.editions.filter((edition) => edition !== missing));
    expect([state.metadata?.name, [...state.incomplete]]).toEqual(['a', [town.ids.community]]);
    expect([town.fold().metadata?.name, town.fold().incomplete.size]).toEqual(['c', 0]);
  });

  test('nothing is awaited that only a banned member has named', () => {
    const town = new Town();
    town.rename(owner, 'a');
    const fields = { version: 9, prevHash: new Uint8Array(32).fill(1) };
    town.write(member, EDITION.inviteLinks, town.ids.inviteLinks(member), '[]');
    town.write(member, EDITION.inviteLinks, town.ids.inviteLinks(member), '[]', { fields });
    expect([...town.fold().incomplete]).toEqual([town.ids.inviteLinks(member)]);
    town.ban(owner, member);
    expect(town.fold().incomplete.size).toBe(0);
  });

  test.each([
    ['demoted', (town: Town) => town.grant(owner, admin)],
    ['banned', (town: Town) => town.ban(owner, admin)],
  ])('what a member wrote who is %s now gives way to what was before', (_, remove) => {
    const town = new Town();
    const missing = [town.rename(owner, 'a'), town.ban(owner, member)];
    town.rename(owner, 'b');
    town.ban(owner, member, other);
    town.rename(admin, 'my town');
    const held = () => town.editions.filter((edition) => !missing.includes(edition));
    const before = town.fold(held());
    remove(town);
    expect([before.metadata?.name, town.fold(held(), before).metadata?.name]).toEqual(['my town', 'b']);
  });

  test('a moderator can’t escape a ban by a list that comes before it and names what never was', () => {
    const town = new Town();
    const fields = { version: 9, prevHash: new Uint8Array(32).fill(1) };
    const forged = town.write(moderator, EDITION.banList, town.ids.banList, '[]', { fields });
    const before = town.fold();
    town.write(admin, EDITION.banList, town.ids.banList, JSON.stringify([moderator]), { after: null });
    expect([before.headEditions.get(town.ids.banList), [...town.fold(undefined, before).banned]]).toEqual([
      forged,
      [moderator],
    ]);
  });

  test('a list that came before the role of a member it names leaves no mark on that member', () => {
    const town = new Town();
    const first = town.ban(owner, other);
    const list = town.ban(moderator, admin, other);
    const held = town.editions.filter((edition) => edition !== first);
    const before = town.fold(held.filter(({ entityId }) => bytesToHex(entityId) !== town.ids.grant(admin)));
    const after = town.fold(held, before);
    expect([[...before.bannedAt.keys()], [...after.bannedAt]]).toEqual([[admin, other], [[other, list.createdAt]]]);
    expect([...after.banned]).toEqual([other]);
  });

  test('a channel whose only edition is by a banned admin goes, whatever a device remembers', () => {
    const town = new Town();
    const missing = town.channel(owner, 'square');
    town.channel(admin, 'my square');
    const held = () => town.editions.filter((edition) => edition !== missing);
    const before = town.fold(held());
    town.ban(owner, admin);
    expect([channelName(before), channelName(town.fold(held(), before))]).toEqual(['my square', undefined]);
  });

  test('what a new root has taken along needs no ancestors', () => {
    const town = new Town();
    town.rename(owner, 'a');
    town.rename(owner, 'b');
    const latest = town.rename(owner, 'c');
    const held = town.editions.filter(({ content }) => content !== '{"name":"b"}');
    const admitted = new Set([bytesToHex(latest.rumorId)]);
    expect(foldControlState(held, town.communityId, owner, nowMs(), new Map(), admitted).metadata?.name).toBe('c');
  });

  test('nothing at all', () => {
    const town = new Town();
    const floors = new Map([[town.ids.community, floorOf(town.rename(owner, 'a'))]]);
    const state = foldControlState([], town.communityId, owner, nowMs(), floors);
    expect(state).toMatchObject({ roster: { roles: [], grants: [] }, banned: new Set() });
    expect([...state.incomplete]).toEqual([town.ids.community]);
  });
});

test('what nests without end counts for nothing, so that the state can be kept', () => {
  const town = new Town();
  const endless = `${'['.repeat(20_000)}${']'.repeat(20_000)}`;
  const after = (name: string) => `{"name":"${name}","private":false,"x":${endless}}`;
  town.rename(owner, 'Harbour');
  town.channel(owner, 'general');
  town.write(owner, EDITION.metadata, town.ids.community, after('Abyss'));
  town.write(owner, EDITION.channel, CHANNEL, after('abyss'));
  town.write(owner, EDITION.category, idOf('f'), after('Abyss'));
  town.write(owner, EDITION.signal, town.ids.pause, `{"paused":true,"x":${endless}}`);
  const state = town.fold();
  expect([state.metadata?.name, channelName(state)]).toEqual(['Harbour', 'general']);
  expect(() => encodeFolded(state)).not.toThrow();
});

const nameOf = {
  community: ({ metadata }: ControlState) => metadata?.name,
  role: ({ roster }: ControlState) => roster.roles.find(({ roleId }) => roleId === idOf('d'))?.name,
};

// Of two first versions, the one with the smaller id wins, and anyone who re-signs one can search for a smaller id.
test.each([
  ['community', 'a stranger signs it', member, () => {}],
  ['community', 'a stranger signs it, as its author may no more', member, (town: Town) => town.grant(owner, admin)],
  ['community', 'its author signs it anew, who may no more', admin, (town: Town) => town.grant(owner, admin)],
  ['role', 'a stranger signs it', member, () => {}],
] as const)('a first version of a %s that had lost doesn’t come back when %s', (what, _, forger, change) => {
  const town = new Town(false);
  const write = (author: Pubkey, name: string, after: ControlEdition | null, createdAtSecs = 1) => {
    const options = { after, fields: { createdAtSecs } };
    if (what === 'community') {
      return town.write(author, EDITION.metadata, town.ids.community, JSON.stringify({ name }), options);
    }
    const role = {
      roleId: idOf('d'),
      name,
      position: 5,
      permissions: 0n,
      scope: { kind: 'server' },
      color: 0,
    } as const;
    return town.write(author, EDITION.legacyRole, idOf('d'), serializeRoleV1(role), options);
  };
  const writeFirst = (author: Pubkey, name: string, isWanted: (id: string) => boolean) => {
    for (let secs = 1; ; secs++) {
      const edition = write(author, name, null, secs);
      if (isWanted(bytesToHex(edition.rumorId))) return edition;
      town.editions.pop();
    }
  };
  const won = write(owner, 'harbour', null);
  const wonId = bytesToHex(won.rumorId);
  const lost = writeFirst(admin, 'port', (id) => id > wonId);
  write(owner, 'our port', lost);
  write(owner, 'our harbour', write(owner, 'the harbour', won));
  change(town);
  expect(nameOf[what](town.fold())).toBe('our harbour');
  writeFirst(forger, 'port', (id) => id < wonId);
  expect(nameOf[what](town.fold())).toBe('our harbour');
});

test('editions of another community don’t count', () => {
  const town = new Town();
  const binding = new Uint8Array(32).fill(9);
  town.write(owner, EDITION.metadata, town.ids.community, '{"name":"elsewhere"}', { fields: { binding } });
  town.write(owner, EDITION.category, idOf('f'), '{"name":"unbound"}', { fields: { binding: undefined } });
  const state = town.fold();
  expect([state.metadata, state.categories?.size]).toEqual([undefined, 0]);
});
