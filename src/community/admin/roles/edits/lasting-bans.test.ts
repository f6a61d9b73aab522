// Moderators and admins of all ranks ban, unban, change roles and change the community's keys in random order.
// `BAN_HISTORIES=5000 npx vitest run lasting-bans` tries more of them.
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import { CommunityFixture, idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import {
  buildBanListEdition,
  buildGrantEdition,
  buildRoleV1Edition,
} from '#src/community/protocol/editions/kind-editions.ts';
import { decodeControlEdition } from '#src/community/protocol/editions/decode-control-edition.ts';
import { clearControlEditionMemos } from '#src/community/protocol/editions/opened-editions.ts';
import { openedOf } from '#src/community/protocol/editions/opened-of.ts';
import { controlSnapshotHints } from '#src/community/protocol/editions/snapshot-hints.ts';
import { editionsToCarry } from '#src/community/protocol/fold/editions-to-carry.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { lostBans } from '#src/community/protocol/fold/lost-bans.ts';
import { grantOf, roleOf } from '#src/community/protocol/fold/random-history.fixture.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { findRole, hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS as P, STAFF_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { serializeEveryone } from '#src/community/protocol/roster/role-content.ts';
import type { ControlEdition, ControlState, EditionFloor, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { checkRoleV1Save } from '../ranked/check-role-v1-save.ts';
import { checkBansStay, couldLoseBans, planKeptBans } from '../ranked/plan-kept-bans.ts';
import { checkMemberRoles } from '../ranked/plan-member-roles.ts';
import { planMoveRole } from '../ranked/plan-move-role.ts';
import { planEditRole } from '../ranked/plan-roles.ts';
import type { RankedEdit } from '../ranked/ranked-edit.ts';
import { planTenureWrite } from '../tenure/plan-tenure-write.ts';

/** The owner, five members of the staff, two of them for each role, and a member without a role. */
const MEMBERS = ['0', '1', '2', '3', '4', '5', '6'].map(keyOf);
const [ROLE, ...LOWER_ROLES] = ['a', 'b', 'c'].map(idOf) as [Hex64, ...Hex64[]];
const ROLES = [ROLE, ...LOWER_ROLES];

/** Devices of members who have been there from the beginning, and of newcomers. */
class Town extends CommunityFixture {
  /** Editions at the current address. */
  private present: ControlEdition[] | undefined;
  private followed: ControlState | undefined;
  private readonly floors = new Map<Hex64, EditionFloor>();

  constructor(isRanked: boolean) {
    super(isRanked);
    const { ids, owner } = this;
    if (isRanked) this.write(owner, EDITION.role, ids.everyone, serializeEveryone(0n));
    for (const [index, roleId] of ROLES.entries()) this.write(owner, ...roleOf(roleId, index + 1, isRanked));
    for (const [index, member] of MEMBERS.slice(1, 6).entries()) {
      this.write(owner, ...grantOf(this, member, [ROLES[Math.floor(index / 2)] ?? ROLE]));
    }
  }

  get known(): readonly ControlEdition[] {
    return this.present ?? this.editions;
  }

  get newcomer(): ControlState {
    return this.fold(this.known);
  }

  get withoutBans(): ControlState {
    return this.fold(this.known.filter(({ vsk }) => vsk !== EDITION.banList));
  }

  /** Who is banned, according to a newcomer, a member without stored state, and one who was always there. */
  bansEverywhere(): readonly (readonly Pubkey[])[] {
    this.followed = this.fold(this.editions, this.followed);
    for (const [entity, head] of this.followed.heads) this.floors.set(entity, head);
    return [this.newcomer, this.fold(this.editions), this.followed].map(({ banned }) => [...banned].sort());
  }

  /** What a newcomer would see if these were published. */
  stateWith(rumors: readonly StreamRumor[]): ControlState {
    const planned = rumors.map((rumor) => decodeControlEdition(openedOf(this.bound(rumor))));
    return this.fold([...this.known, ...planned], undefined, this.present && [...this.present, ...planned]);
  }

  override take(rumor: StreamRumor): ControlEdition {
    const edition = super.take(this.bound(rumor));
    this.present?.push(edition);
    return edition;
  }

  changeKeys(): void {
    this.present = editionsToCarry(this.newcomer, this.editions, this.communityId);
  }

  private bound(rumor: StreamRumor): StreamRumor {
    return this.isRanked ? addEditionBinding(rumor, this.ids.binding) : rumor;
  }

  private fold(editions: readonly ControlEdition[], last?: ControlState, carried = this.present): ControlState {
    clearControlEditionMemos();
    const present = carried && new Set(carried.map(({ opened }): Hex64 => opened.rumorId));
    const hints = controlSnapshotHints(last);
    return foldControlState(editions, this.communityId, this.owner, nowMs(), last && this.floors, present, hints);
  }
}

const deed = fc.record({
  what: fc.constantFrom('ban', 'ban', 'unban', 'race', 'grant', 'regrade', 'regrade', 'move', 'edit', 'keys'),
  actor: fc.constantFrom(...MEMBERS),
  colleague: fc.constantFrom(...MEMBERS),
  member: fc.constantFrom(...MEMBERS),
  other: fc.constantFrom(...MEMBERS),
  role: fc.constantFrom(...ROLES),
  number: fc.nat(2),
});
type Deed = typeof deed extends fc.Arbitrary<infer Value> ? Value : never;

const mayBan = ({ banned, ownerHex, roster }: ControlState, actor: Pubkey, member: Pubkey): boolean =>
  !banned.has(actor) && canActOnMember(roster, actor, ownerHex, member, P.BAN);

function publishBans(town: Town, state: ControlState, actor: Pubkey, banned: Iterable<Pubkey>): void {
  const fields = nextEditionFields(state, town.communityId, actor, town.ids.banList);
  town.take(buildBanListEdition(town.communityId, [...new Set(banned)], fields));
}

/** Returns who should be banned afterwards. */
function act(town: Town, { actor, colleague, member, other, what, ...rest }: Deed): Iterable<Pubkey> {
  const state = town.newcomer;
  const { banned } = state;
  if (what === 'keys') town.changeKeys();
  if (what === 'grant' || what === 'move' || what === 'edit')
    changeRoles(town, state, { actor, member, what, ...rest });
  if (what === 'regrade') {
    // The present bans depend on the ranks of these members.
    const concerned = [...banned, state.headEditions.get(town.ids.banList)?.author ?? member];
    const chosen = concerned[MEMBERS.indexOf(member) % concerned.length] ?? member;
    changeRoles(town, state, { actor, member: chosen, what: 'grant', ...rest });
  }
  if ((what !== 'ban' && what !== 'unban' && what !== 'race') || !mayBan(state, actor, member)) return banned;
  const wanted = new Set(banned);
  if (what === 'unban') wanted.delete(member);
  else wanted.add(member);
  publishBans(town, state, actor, wanted);
  const isRace = what === 'race' && actor !== colleague && member !== colleague && other !== actor;
  if (!isRace || !mayBan(state, colleague, other)) return wanted;
  publishBans(town, state, colleague, [...banned, other]);
  for (const author of [actor, colleague]) {
    const now = town.newcomer;
    const lost = lostBans(town.known, now, town.communityId, author);
    if (lost.length > 0) publishBans(town, now, author, [...now.banned, ...lost]);
  }
  // A member banned at the same moment may have given the other author the right to ban.
  const after = town.newcomer;
  if (!mayBan(after, colleague, other)) return wanted;
  return mayBan(after, actor, member) ? [...wanted, other] : [...banned, other];
}

type RoleDeed = Pick<Deed, 'actor' | 'member' | 'role' | 'number' | 'what'>;

function changeRoles(town: Town, state: ControlState, deed: RoleDeed): void {
  const edit: RankedEdit = { state, communityId: town.communityId, actor: deed.actor };
  let plan: RolesPlan;
  try {
    plan = planRoles(town, edit, deed);
  } catch {
    return; // The actor has no right to this.
  }
  const seals = plan.losers.map((loser) => planTenureWrite(edit, loser));
  if (seals.some(({ kind }) => kind === 'refuse')) return;
  const rumors = [...seals.flatMap((seal) => (seal.kind === 'write' ? seal.rumor : [])), ...plan.rumors];
  const bans = planKeptBans(edit, rumors);
  try {
    if (couldLoseBans(edit)) checkBansStay(edit, town.stateWith(rumors));
  } catch {
    return; // Only members who may ban can do this.
  }
  for (const rumor of bans ? [bans, ...rumors] : rumors) town.take(rumor);
}

interface RolesPlan {
  readonly rumors: readonly StreamRumor[];
  /** Members who may lose rights. */
  readonly losers: readonly Pubkey[];
}

function planRoles(town: Town, edit: RankedEdit, { actor, member, number, role, what }: RoleDeed): RolesPlan {
  const { communityId, ids, isRanked } = town;
  const { state } = edit;
  const grantTo = (to: Pubkey, roleIds: readonly Hex64[]) =>
    buildGrantEdition(
      communityId,
      { member: to, roleIds },
      nextEditionFields(state, communityId, actor, ids.grant(to)),
    );
  if (what === 'grant') {
    const roleIds = checkMemberRoles(edit, member, number === 0 ? [] : [role]);
    return { rumors: [grantTo(member, roleIds)], losers: [member] };
  }
  const current = findRole(state.roster, role);
  if (!current) return { rumors: [], losers: [] };
  const permissions = [P.MANAGE_ROLES, P.BAN, STAFF_PERMISSIONS][number] ?? 0n;
  if (!isRanked) {
    const next = what === 'move' ? { ...current, position: number + 1 } : { ...current, permissions };
    const fields = nextEditionFields(state, communityId, actor, role);
    return { rumors: [buildRoleV1Edition(checkRoleV1Save(edit, next), fields)], losers: [] };
  }
  if (what === 'edit') {
    const { holders, rumor } = planEditRole(edit, role, { ...current, permissions });
    return { rumors: [rumor], losers: holders };
  }
  const { holders, lowers, resign, rumor } = planMoveRole(edit, role, number);
  const grants = resign.map((grant) => grantTo(grant.member, grant.roleIds));
  return { rumors: [...grants, rumor], losers: lowers ? holders : [] };
}

/** Names anybody in new lists that continue one of the last few, until they are newer than all others. */
function attack(town: Town, { actor, colleague, member, number, other }: Deed): void {
  const lists = town.known.filter(({ vsk }) => vsk === EDITION.banList);
  const newest = Math.max(0, ...lists.map(({ version }) => Number(version)));
  let after = lists.at(-1 - number) ?? null;
  do {
    const names = JSON.stringify([member, colleague, other]);
    after = town.write(actor, EDITION.banList, town.ids.banList, names, { after });
  } while (after.version <= newest);
}

/** The members whom the actor had no right to ban or unban. */
function illicitChanges(town: Town, before: ControlState, after: readonly Pubkey[], actor: Pubkey): readonly Pubkey[] {
  const added = after.filter((member) => !before.banned.has(member));
  const lifted = [...before.banned].filter((member) => !after.includes(member));
  const isStaff = hasCommunityPermission(before.roster, actor, town.owner, P.BAN);
  if (!isStaff || before.banned.has(actor)) return [...added, ...lifted];
  // A lifted ban returns if the actor bans whoever lifted it in a list of the same version. Otherwise, banned members
  // could unban others with lists that they date back.
  const lastAuthor = before.headEditions.get(town.ids.banList)?.author;
  if (lastAuthor && added.includes(lastAuthor)) return [];
  // The actor may lift bans too, and those members may have changed others' roles.
  const states = [before, town.withoutBans];
  return added.filter((member) => member !== actor && !states.some((state) => mayBan(state, actor, member)));
}

const RUNS = Number(process.env['BAN_HISTORIES'] ?? 60);

test.each([
  ['with ranked roles', true],
  ['without', false],
])(
  'on every device, a ban counts only if its author had the permission, %s',
  (_, isRanked) => {
    fc.assert(
      fc.property(deed, fc.array(deed, { maxLength: 25 }), deed, (first, history, last) => {
        const town = new Town(isRanked);
        // One role may manage roles but not ban.
        for (const next of [{ ...first, what: 'edit', actor: town.owner, number: 0 } as const, ...history]) {
          const wanted = [...new Set(act(town, next))].sort();
          expect(town.bansEverywhere()).toEqual([wanted, wanted, wanted]);
        }
        const before = town.newcomer;
        attack(town, last);
        const [banned = [], ...others] = town.bansEverywhere();
        expect(others).toEqual([banned, banned]);
        expect(illicitChanges(town, before, banned, last.actor)).toEqual([]);
      }),
      { numRuns: RUNS },
    );
  },
  1_000_000,
);
