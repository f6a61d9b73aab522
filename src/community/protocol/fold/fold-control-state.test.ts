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
  test('accepts roles and grants only below the author’s rank', () => {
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

  test('ignores editions with a forged or outdated citation', () => {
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

  test('keeps valid changes if a member without the permission writes later editions', () => {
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

  test('has at most 100 roles', () => {
    const town = new Town(isRanked);
    for (let index = 0; index < 100; index++) town.role(owner, String(index).padStart(64, '0'), 9, 0n);
    const { roles } = town.fold().roster;
    expect([roles.length, roles.some(({ roleId }) => roleId === idOf('b'))]).toEqual([100, false]);
  });
});

describe('ranked rosters', () => {
  test('ignore @everyone permissions written by a member without a role', () => {
    const town = new CommunityFixture(true);
    town.write(member, EDITION.role, town.ids.everyone, serializeEveryone(P.BAN));
    expect(foldControlState(town.editions, town.communityId, owner, nowMs()).rankedRoster).toBeUndefined();
  });

  test.each([
    ['above 64 bits', 2n ** 64n + 1n],
    ['at the current maximum', maxVersionAt(NOW)],
  ])('accept a successor to a version %s', (_, version) => {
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

  test('ignore roles and ban lists with a version above the current maximum', () => {
    const town = new Town();
    const fields = { version: maxVersionAt(NOW + 60_000) };
    town.write(admin, EDITION.role, idOf('b'), serializeRoleDeletion(idOf('b')), { fields });
    town.write(admin, EDITION.banList, town.ids.banList, '[]', { fields });
    const { heads, incomplete } = town.foldAt(NOW);
    expect([heads.get(idOf('b'))?.version, heads.has(town.ids.banList), incomplete.size]).toEqual([1n, false, 0]);
    town.write(owner, EDITION.banList, town.ids.banList, JSON.stringify([member]), { after: null });
    expect([...town.foldAt(NOW).banned]).toEqual([member]);
  });

  test('keep the legacy channels from the first @everyone edition', () => {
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
  ])('resolve a role deletion that invalidates itself: the role is %s with %i more roles', (outcome, more) => {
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

  test('keep a banned admin’s channel only if another member’s tenure edition lists it', () => {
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
  test('apply only to members below the author’s rank, and record their date', () => {
    const town = new Town();
    const { createdAt } = town.ban(moderator, owner, admin, 'nonsense', member.toUpperCase(), other);
    const state = town.fold();
    expect([...state.banned].sort()).toEqual([member, other]);
    expect(state.bannedAt.get(member)).toBe(createdAt);
  });

  test('are neither lifted nor added by a banned moderator', () => {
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

  test('record no date from a banned moderator’s rival list', () => {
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
    'are not lifted by a member to whom the banned admin gave a role (ranked: %s)',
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

  test.each([true, false])(
    'are neither lifted nor renewed by a list of an equally ranked member (ranked: %s)',
    (isRanked) => {
      const town = townOfEquals(isRanked);
      town.ban(admin, moderator);
      town.ban(other, moderator, member);
      expect([...town.fold().banned].sort()).toEqual([moderator, member]);
      town.ban(admin, member);
      town.ban(other, moderator, member);
      expect([...town.fold().banned]).toEqual([member]);
    },
  );

  test.each([true, false])(
    'are not renewed by a list that continues from before they were lifted (ranked: %s)',
    (isRanked) => {
      const town = townOfEquals(isRanked);
      const ban = town.ban(owner, admin);
      town.ban(owner);
      const names = JSON.stringify([admin]);
      const first = town.write(other, EDITION.banList, town.ids.banList, names, { after: ban });
      town.write(other, EDITION.banList, town.ids.banList, names, { after: first });
      const state = town.fold();
      expect([state.heads.get(town.ids.banList)?.version, state.banned.size]).toEqual([3n, 0]);
    },
  );

  test('still apply after two members have written rival first lists', () => {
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

  test('of an admin keep the changes that others made after the admin’s edition', () => {
    const town = new Town();
    town.rename(owner, 'harbour');
    town.rename(admin, 'my harbour');
    town.rename(owner, 'our harbour');
    town.ban(owner, admin);
    const state = town.fold();
    expect([state.metadata?.name, rolesOf(state, admin)]).toEqual(['our harbour', undefined]);
  });

  test('are limited to 500 members per list', () => {
    const town = new Town();
    town.ban(owner, ...Array.from({ length: 600 }, (_, index) => String(index + 1).padStart(64, '0')));
    expect(town.fold().banned.size).toBe(500);
  });
});

describe('channels', () => {
  test('stay deleted after later editions', () => {
    const town = new Town();
    town.channel(owner, 'square');
    const deletion = town.channel(moderator, 'square', { deleted: true });
    town.channel(owner, 'market');
    const state = town.fold();
    expect(state.channels.get(CHANNEL)).toMatchObject({ name: 'market', deleted: true });
    expect(state.headEditions.get(CHANNEL)).toBe(deletion);
  });

  test('keep their previous name if the latest edition is unreadable', () => {
    const town = new Town();
    town.channel(owner, 'square');
    town.write(owner, EDITION.channel, CHANNEL, 'nonsense');
    const state = town.fold();
    expect([channelName(state), state.heads.get(CHANNEL)?.version]).toEqual(['square', 2n]);
  });

  test('are not hidden or replaced by editions of another type under the same id', () => {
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

  test('have at most 100 categories', () => {
    const town = new Town();
    const ids = Array.from({ length: 101 }, (_, index) => String(index).padStart(64, '0'));
    for (const id of ids) town.write(owner, EDITION.category, id, '{"name":"a"}');
    expect([...(town.fold().categories?.keys() ?? [])]).toEqual(ids.sort().slice(0, 100));
  });
});

test.each([
  [
    'returns a running pause with its end and author',
    { paused: true, until: 1_700_001_000 },
    { since: 1_700_000_005, until: 1_700_001_000, by: moderator },
  ],
  ['ignores a pause that has ended', { paused: true, until: 1_700_000_100 }, undefined],
  ['ignores a pause that would last too long', { paused: true, until: 1_800_000_000 }, undefined],
  ['ignores a pause that was lifted', { paused: false }, undefined],
])('currentPause %s', (_, signal, pause) => {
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

  test('accept one new entry per edition, but no rewritten entries', () => {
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
    ['has lost the role', (town) => town.grant(owner, admin)],
  ])('keep all entries after the author of one %s', (_, removeAdmin) => {
    const town = new Town();
    const first = opened(1_700_000_100);
    const second = opened(1_700_000_200, first);
    write(town, first, 1_700_000_100);
    write(town, second, 1_700_000_200, admin);
    write(town, opened(1_700_000_300, second), 1_700_000_300);
    removeAdmin(town);
    expect(foldAt(town, 1_700_001_000).writers?.get(CHANNEL)?.entries).toHaveLength(3);
  });

  test('keep later entries if an author writes an earlier entry again with another date', () => {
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

  test('accept an entry with a future date only within an hour of it', () => {
    const town = new Town();
    const at = 1_700_007_200;
    write(town, opened(at), at);
    expect(foldAt(town, at - 7_200).writers?.size).toBe(0);
    expect(foldAt(town, at - 3_601).writers?.size).toBe(0);
    expect(foldAt(town, at - 3_600).writers?.size).toBe(1);
  });
});

describe('when editions are missing', () => {
  test('known channels and bans are kept, and the state lists the incomplete entities', () => {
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

  test('an edition with an unknown predecessor is ignored, and its entity listed as incomplete', () => {
    const town = new Town();
    town.rename(owner, 'a');
    const missing = town.rename(owner, 'b');
    town.rename(owner, 'c');
    const state = town.fold(town.editions.filter((edition) => edition !== missing));
    expect([state.metadata?.name, [...state.incomplete]]).toEqual(['a', [town.ids.community]]);
    expect([town.fold().metadata?.name, town.fold().incomplete.size]).toEqual(['c', 0]);
  });

  test('an entity is not incomplete if only a banned member refers to the missing edition', () => {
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
  ])('an edition by a member who is now %s is replaced by the previous one', (_, remove) => {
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

  test('a moderator cannot prevent a ban with an earlier list that has an unknown predecessor', () => {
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

  test('a ban of an admin, received before the admin’s role, leaves no date once the role arrives', () => {
    const town = new Town();
    const first = town.ban(owner, other);
    const list = town.ban(moderator, admin, other);
    const held = town.editions.filter((edition) => edition !== first);
    const before = town.fold(held.filter(({ entityId }) => bytesToHex(entityId) !== town.ids.grant(admin)));
    const after = town.fold(held, before);
    expect([[...before.bannedAt.keys()], [...after.bannedAt]]).toEqual([[admin, other], [[other, list.createdAt]]]);
    expect([...after.banned]).toEqual([other]);
  });

  test('a channel whose only known edition is by a banned admin disappears despite cached state', () => {
    const town = new Town();
    const missing = town.channel(owner, 'square');
    town.channel(admin, 'my square');
    const held = () => town.editions.filter((edition) => edition !== missing);
    const before = town.fold(held());
    town.ban(owner, admin);
    expect([channelName(before), channelName(town.fold(held(), before))]).toEqual(['my square', undefined]);
  });

  test('an edition that was copied to a new root needs no predecessors', () => {
    const town = new Town();
    town.rename(owner, 'a');
    town.rename(owner, 'b');
    const latest = town.rename(owner, 'c');
    const held = town.editions.filter(({ content }) => content !== '{"name":"b"}');
    const admitted = new Set([bytesToHex(latest.rumorId)]);
    expect(foldControlState(held, town.communityId, owner, nowMs(), new Map(), admitted).metadata?.name).toBe('c');
  });

  test('without any editions the state is empty, and known entities are incomplete', () => {
    const town = new Town();
    const floors = new Map([[town.ids.community, floorOf(town.rename(owner, 'a'))]]);
    const state = foldControlState([], town.communityId, owner, nowMs(), floors);
    expect(state).toMatchObject({ roster: { roles: [], grants: [] }, banned: new Set() });
    expect([...state.incomplete]).toEqual([town.ids.community]);
  });
});

test('editions with deeply nested content are ignored, so that the state can be encoded', () => {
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
] as const)('a first version of a %s that lost to a rival stays ignored when %s', (what, _, forger, change) => {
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

test('editions bound to another community are ignored', () => {
  const town = new Town();
  const binding = new Uint8Array(32).fill(9);
  town.write(owner, EDITION.metadata, town.ids.community, '{"name":"elsewhere"}', { fields: { binding } });
  town.write(owner, EDITION.category, idOf('f'), '{"name":"unbound"}', { fields: { binding: undefined } });
  const state = town.fold();
  expect([state.metadata, state.categories?.size]).toEqual([undefined, 0]);
});
