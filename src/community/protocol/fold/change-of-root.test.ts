import fc from 'fast-check';
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { grantCitation } from '../authority.ts';
import { CommunityFixture, idOf, keyOf } from '../editions/community.fixture.ts';
import { clearControlEditionMemos } from '../editions/opened-editions.ts';
import { controlSnapshotHints } from '../editions/snapshot-hints.ts';
import { EDITION } from '../kinds.ts';
import { serializeEveryone } from '../roster/role-content.ts';
import type { ControlEdition, ControlState, EditionFloor, Hex64 } from '../types.ts';
import { editionsToCarry } from './editions-to-carry.ts';
import { foldControlState } from './fold-control-state.ts';
import { grantOf, randomDeed, randomHistory, roleOf } from './random-history.fixture.ts';

beforeEach(clearControlEditionMemos);

/** A community that gets a new root, from the viewpoint of earlier members and of newcomers. */
class MovingCommunity {
  /** The editions at the new address. */
  readonly present: ControlEdition[];
  readonly before: ControlState;
  private readonly community: CommunityFixture;
  private readonly old: readonly ControlEdition[];
  private readonly floors = new Map<Hex64, EditionFloor>();
  private followed: ControlState;

  constructor(community: CommunityFixture) {
    const { communityId, editions } = community;
    this.community = community;
    this.old = [...editions];
    this.before = this.fold(this.old, undefined);
    this.present = editionsToCarry(this.before, this.old, communityId);
    this.followed = this.before;
    this.follow();
  }

  get newcomer(): ControlState {
    return this.fold(this.present);
  }

  /**
   * Earlier members, who have all previous editions: without stored state, returning after a while, and always up to
   * date.
   */
  get oldMembers(): readonly ControlState[] {
    const all = [...this.old, ...this.present];
    return [this.fold(all), this.fold(all, this.present, this.before), this.followed];
  }

  write(author: ControlEdition['author'], vsk: string, entity: Hex64, content: string): void {
    const { headEditions, ...state } = this.newcomer;
    const authority = grantCitation(state, this.community.communityId, author);
    const options = { after: headEditions.get(entity) ?? null, fields: { authority } };
    this.present.push(this.community.write(author, vsk, entity, content, options));
    this.follow();
  }

  private follow(): void {
    this.followed = this.fold([...this.old, ...this.present], this.present, this.followed, this.floors);
    for (const [entity, head] of this.followed.heads) {
      const floor = this.floors.get(entity);
      if (!floor || head.version > floor.version || head.rebased) this.floors.set(entity, head);
    }
  }

  private fold(
    editions: readonly ControlEdition[],
    present: readonly ControlEdition[] | undefined = this.present,
    last?: ControlState,
    floors?: ReadonlyMap<Hex64, EditionFloor>,
  ): ControlState {
    clearControlEditionMemos();
    const { communityId, owner } = this.community;
    const presentIds = present && new Set(present.map(({ opened }): Hex64 => opened.rumorId));
    return foldControlState(editions, communityId, owner, nowMs(), floors, presentIds, controlSnapshotHints(last));
  }
}

/** Fixed, so that each run tries the same histories. `STORM_SEED=8 npx vitest run …` tries others. */
const SEED = Number(process.env['STORM_SEED'] ?? 7);

/** Only earlier members remember removed ranks and the dates of bans. */
function seen({ roster, ...state }: ControlState): string {
  const roles = roster.roles.map((role) => ({ ...role, position: undefined }));
  const unseen = { bannedAt: undefined, heads: undefined, headEditions: undefined, tenure: undefined };
  return encodeFolded({ ...state, ...unseen, roster: { ...roster, roles } });
}

test.each([
  ['with', true],
  ['without', false],
])('old members and newcomers fold the same state under a new root, %s ranked roles', (_, isRanked) => {
  const histories = fc.record({
    community: randomHistory(isRanked),
    deeds: fc.array(randomDeed(isRanked), { maxLength: 12 }),
  });
  fc.assert(
    fc.property(histories, ({ community, deeds }) => {
      const moving = new MovingCommunity(community);
      const { before, newcomer } = moving;
      expect([newcomer.banned, newcomer.metadata]).toEqual([before.banned, before.metadata]);
      expect(new Set(newcomer.roster.grants)).toEqual(new Set(before.roster.grants));
      for (const deed of deeds) {
        const { author, edition } = deed(community);
        moving.write(author, ...edition);
      }
      const expected = seen(moving.newcomer);
      for (const state of moving.oldMembers) expect(seen(state)).toBe(expected);
    }),
    { numRuns: 100, seed: SEED },
  );
});

test.each([
  ['with', true],
  ['without', false],
])('a moderator unbanned after a change of root has the same roles for all, %s ranked roles', (_, isRanked) => {
  const community = new CommunityFixture(isRanked);
  const { ids, owner } = community;
  const moderator = keyOf('1');
  if (isRanked) community.write(owner, EDITION.role, ids.everyone, serializeEveryone(0n));
  community.write(owner, ...roleOf(idOf('a'), 1, isRanked));
  community.write(owner, ...grantOf(community, moderator, [idOf('a')]));
  const rolesOf = ({ roster }: ControlState) => roster.grants.find(({ member }) => member === moderator)?.roleIds;
  community.write(owner, EDITION.banList, ids.banList, JSON.stringify([moderator]));
  const moving = new MovingCommunity(community);
  expect(rolesOf(moving.newcomer)).toBeUndefined();
  moving.write(owner, EDITION.banList, ids.banList, '[]');
  expect([moving.newcomer, ...moving.oldMembers].map(rolesOf)).toEqual(Array.from({ length: 4 }, () => [idOf('a')]));
});

test.each([
  ['with', true],
  ['without', false],
])(
  'all agree on a ban lifted by a moderator whose role the banned member had taken, %s ranked roles',
  (_, isRanked) => {
    const community = new CommunityFixture(isRanked);
    const { ids, owner } = community;
    const [admin, moderator] = [keyOf('1'), keyOf('2')];
    if (isRanked) community.write(owner, EDITION.role, ids.everyone, serializeEveryone(0n));
    for (const [index, member] of [admin, moderator].entries()) {
      const roleId = idOf('ab'.charAt(index));
      community.write(owner, ...roleOf(roleId, index + 1, isRanked));
      community.write(owner, ...grantOf(community, member, [roleId]));
    }
    community.write(owner, EDITION.banList, ids.banList, JSON.stringify([admin]));
    community.write(admin, ...roleOf(idOf('b'), 4, isRanked));
    community.write(moderator, EDITION.banList, ids.banList, '[]');
    const { before, newcomer, oldMembers } = new MovingCommunity(community);
    expect([before, newcomer, ...oldMembers].map(({ banned }) => banned.size)).toEqual([0, 0, 0, 0, 0]);
  },
);

test('without ranked roles, a losing grant from before a change of root does not lift a ban', () => {
  const community = new CommunityFixture(false);
  const { ids, owner } = community;
  const [moderator, member] = [keyOf('1'), keyOf('2')];
  community.write(owner, ...roleOf(idOf('a'), 1, false));
  community.write(owner, ...grantOf(community, moderator, [idOf('a')]));
  const rivals = [[], [idOf('b')]].map((roleIds) =>
    community.write(owner, ...grantOf(community, member, roleIds), { after: null }),
  );
  // Of two first grants, the one with the smaller id wins.
  const lost = rivals.toSorted((a, b) => compareTexts(a.opened.rumorId, b.opened.rumorId)).at(-1);
  community.write(owner, ...grantOf(community, member, [idOf('a')]), { after: lost });
  community.write(moderator, EDITION.banList, ids.banList, JSON.stringify([member]));
  const { before, newcomer, oldMembers } = new MovingCommunity(community);
  expect([before, newcomer, ...oldMembers].map(({ banned }) => [...banned])).toEqual(
    Array.from({ length: 5 }, () => [member]),
  );
});

test('of two concurrent roots, only editions under the current one count', () => {
  const community = new CommunityFixture(false);
  const { communityId, ids, owner } = community;
  const writeName = (name: string) =>
    community.write(owner, EDITION.metadata, ids.community, JSON.stringify({ name })).opened.rumorId;
  const [older, newer] = [writeName('older'), writeName('newer')];
  const nameUnder = (present: Hex64) =>
    foldControlState(community.editions, communityId, owner, nowMs(), new Map(), new Set([present])).metadata?.name;
  expect([nameUnder(newer), nameUnder(older)]).toEqual(['newer', 'older']);
});
