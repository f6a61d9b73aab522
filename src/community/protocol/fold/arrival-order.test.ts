import fc from 'fast-check';
import { expect, test } from 'vitest';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CommunityFixture, idOf, keyOf } from '../editions/community.fixture.ts';
import { clearControlEditionMemos } from '../editions/opened-editions.ts';
import { EDITION } from '../kinds.ts';
import { serializeGrant } from '../roster/grant-content.ts';
import { serializeChannelSync, serializeOverwrite } from '../roster/overwrite-content.ts';
import { PERMISSIONS as P } from '../roster/permissions.ts';
import { serializeEveryone, serializeRoleDeletion, serializeRoleV1, serializeRoleV2 } from '../roster/role-content.ts';
import { serializeTenure } from '../roster/tenure-content.ts';
import { RANKED_EDITION_KINDS } from '../editions/edition-floor.ts';
import { controlSnapshotHints } from '../editions/snapshot-hints.ts';
import type {
  ControlEdition,
  ControlSnapshotHints,
  ControlState,
  EditionFloor,
  PermissionOverwrite,
} from '../types.ts';
import { foldControlState } from './fold-control-state.ts';

const MEMBERS = ['0', '1', '2', '3', '4'].map(keyOf);
const ROLES = ['a', 'b', 'c'].map(idOf);
const CHANNELS = ['d', 'e'].map(idOf);
const CATEGORY = idOf('f');
const ADMIN =
  P.MANAGE_ROLES | P.MANAGE_CHANNELS | P.MANAGE_METADATA | P.BAN | P.PIN_MESSAGES | P.CREATE_INVITE | P.SEND_MESSAGES;

const pick = <Value>(from: readonly Value[]) => fc.constantFrom(...from);

const step = fc.record({
  author: fc.oneof({ weight: 3, arbitrary: fc.constant(MEMBERS[0]!) }, { weight: 4, arbitrary: pick(MEMBERS) }),
  what: pick([
    'role',
    'role',
    'grant',
    'grant',
    'grant',
    'ban',
    'ban',
    'channel',
    'metadata',
    'overwrite',
    'sync',
    'tenure',
    'pins',
    'invites',
    'category',
    'everyone',
    'delete role',
  ]),
  member: pick(MEMBERS),
  members: fc.subarray(MEMBERS),
  role: pick(ROLES),
  roles: fc.subarray(ROLES),
  channel: pick(CHANNELS),
  number: fc.integer({ min: 1, max: 4 }),
  /** How many editions of the entity the author has not seen. */
  behind: fc.oneof({ weight: 5, arbitrary: fc.constant(0) }, { weight: 2, arbitrary: fc.integer({ min: 1, max: 3 }) }),
});
type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never;

function play(steps: readonly Step[], isRanked: boolean): CommunityFixture {
  const community = new CommunityFixture(isRanked);
  const { ids, owner } = community;
  if (isRanked)
    community.write(owner, EDITION.role, ids.everyone, serializeEveryone(P.SEND_MESSAGES | P.CREATE_INVITE));
  const [first, second] = ROLES;
  [first, second].forEach((roleId, i) => {
    if (isRanked)
      community.write(
        owner,
        EDITION.role,
        roleId!,
        serializeRoleV2({ roleId: roleId!, name: 'r', rank: String(i + 1), permissions: ADMIN, color: 0 }),
      );
    else
      community.write(
        owner,
        EDITION.legacyRole,
        roleId!,
        serializeRoleV1({
          roleId: roleId!,
          name: 'r',
          position: i + 1,
          permissions: ADMIN,
          scope: { kind: 'server' },
          color: 0,
        }),
      );
    const member = MEMBERS[i + 1]!;
    community.write(owner, EDITION.grant, ids.grant(member), serializeGrant({ member, roleIds: [roleId!] }));
  });
  for (const s of steps) {
    const write = (kind: string, entity: string, content: string) => {
      const known = community.editions.filter((edition) => Buffer.from(edition.entityId).toString('hex') === entity);
      community.write(s.author, kind, entity, content, s.behind ? { after: known.at(-1 - s.behind) ?? null } : {});
    };
    const permissions = s.number === 4 ? P.PIN_MESSAGES : ADMIN;
    switch (s.what) {
      case 'role':
        if (isRanked)
          write(
            EDITION.role,
            s.role,
            serializeRoleV2({ roleId: s.role, name: 'r', rank: String(s.number), permissions, color: 0 }),
          );
        else
          write(
            EDITION.legacyRole,
            s.role,
            serializeRoleV1({
              roleId: s.role,
              name: 'r',
              position: s.number,
              permissions,
              scope: { kind: 'server' },
              color: 0,
            }),
          );
        break;
      case 'delete role':
        if (isRanked) write(EDITION.role, s.role, serializeRoleDeletion(s.role));
        break;
      case 'everyone':
        if (isRanked) write(EDITION.role, ids.everyone, serializeEveryone(BigInt(s.number) * P.SEND_MESSAGES));
        break;
      case 'grant':
        write(EDITION.grant, ids.grant(s.member), serializeGrant({ member: s.member, roleIds: s.roles }));
        break;
      case 'ban':
        write(EDITION.banList, ids.banList, JSON.stringify(s.members));
        break;
      case 'channel':
        write(
          EDITION.channel,
          s.channel,
          JSON.stringify({ name: `c${s.number}`, private: false, ...(s.number === 3 && { deleted: true }) }),
        );
        break;
      case 'metadata':
        write(EDITION.metadata, ids.community, JSON.stringify({ name: `m${s.number}` }));
        break;
      case 'overwrite': {
        const overwrite: PermissionOverwrite = {
          scope: s.number > 2 ? s.channel : CATEGORY,
          target: { kind: 'member', id: s.member },
          allow: 0n,
          deny: s.number === 1 ? 0n : P.SEND_MESSAGES,
        };
        write(EDITION.overwrite, ids.overwrite(overwrite), serializeOverwrite(overwrite));
        break;
      }
      case 'sync':
        write(
          EDITION.channelSync,
          ids.sync(s.channel),
          serializeChannelSync(s.channel, s.number > 1 ? CATEGORY : undefined),
        );
        break;
      case 'tenure': {
        const heads = community.editions
          .filter(({ author }) => author === s.member)
          .map(({ selfHash }) => Buffer.from(selfHash).toString('hex'));
        write(
          EDITION.tenure,
          ids.tenure(s.member, s.author),
          serializeTenure(s.member, [{ rank: String(s.number), permissions: ADMIN, heads }]),
        );
        break;
      }
      case 'pins':
        write(EDITION.pins, ids.pins(s.channel), JSON.stringify([s.number]));
        break;
      case 'invites':
        write(EDITION.inviteLinks, ids.inviteLinks(s.author), JSON.stringify([idOf(String(s.number))]));
        break;
      case 'category':
        write(
          EDITION.category,
          CATEGORY,
          JSON.stringify({ name: `k${s.number}`, ...(s.number === 3 && { deleted: true }) }),
        );
        break;
    }
  }
  return community;
}

function fold({ communityId, owner }: CommunityFixture, editions: readonly ControlEdition[]): ControlState {
  clearControlEditionMemos();
  return foldControlState(editions, communityId, owner);
}

test.each([
  ['ranked', true],
  ['legacy', false],
])('%s', (_, isRanked) => {
  let interesting = {
    roles: 0,
    grants: 0,
    banned: 0,
    tenure: 0,
    overwrites: 0,
    syncs: 0,
    pins: 0,
    n: 0,
    categories: 0,
    authors: 0,
  };
  fc.assert(
    fc.property(fc.array(step, { minLength: 1, maxLength: 40 }), fc.infiniteStream(fc.nat()), (steps, order) => {
      const community = play(steps, isRanked);
      const straight = fold(community, community.editions);
      const shuffled = community.editions
        .map((edition) => ({ edition, at: order.next().value as number }))
        .sort((a, b) => a.at - b.at)
        .map(({ edition }) => edition);
      const s = straight;
      interesting.n++;
      interesting.roles += s.roster.roles.length;
      interesting.grants += s.roster.grants.length;
      interesting.banned += s.banned.size;
      interesting.tenure += s.tenure?.size ?? 0;
      interesting.overwrites += s.roster.overwrites?.length ?? 0;
      interesting.syncs += s.roster.syncs?.size ?? 0;
      interesting.pins += s.pinLists.size;
      interesting.categories += s.categories?.size ?? 0;
      interesting.authors += new Set([...s.headEditions.values()].map((e) => e.author)).size;
      expect(encodeFolded(fold(community, [...shuffled, ...shuffled.slice(0, 3)]))).toBe(encodeFolded(straight));
    }),
    { numRuns: +(process.env.RUNS ?? 300) },
  );
  console.log(interesting, (globalThis as any).passes);
});

function update(floors: Map<string, EditionFloor>, state: ControlState) {
  for (const [entity, head] of state.heads) {
    const old = floors.get(entity);
    const r = (f: EditionFloor) => f.vsk !== undefined && RANKED_EDITION_KINDS.has(f.vsk);
    if (old && r(old) && !r(head)) continue;
    if (!old || head.version > old.version || head.rebased || (r(head) && old.vsk !== undefined && !r(old)))
      floors.set(entity, head);
  }
}
const view = (s: ControlState) => ({
  roster: s.roster,
  metadata: s.metadata,
  channels: s.channels,
  banned: s.banned,
  bannedAt: s.bannedAt,
  invites: s.registriesByCreator,
  pins: s.pinLists,
  categories: s.categories,
  tenure: s.tenure,
});

test.each([
  ['ranked', true],
  ['legacy', false],
])('incremental %s', (_, isRanked) => {
  const diffs: Record<string, number> = {};
  const fails: string[] = [];
  let n = 0;
  for (const honest of [true, false]) {
    fc.assert(
      fc.property(
        fc.array(honest ? step.map((s) => ({ ...s, behind: 0 })) : step, { minLength: 1, maxLength: 30 }),
        fc.infiniteStream(fc.nat()),
        fc.integer({ min: 1, max: 8 }),
        (steps, order, size) => {
          const community = play(steps, isRanked);
          const straight = fold(community, community.editions);
          const shuffled = process.env.INORDER
            ? community.editions
            : community.editions
                .map((edition) => ({ edition, at: order.next().value as number }))
                .sort((a, b) => a.at - b.at)
                .map(({ edition }) => edition);
          const floors = new Map<string, EditionFloor>();
          let hints: ControlSnapshotHints | undefined;
          let state: ControlState = straight;
          for (let end = size; ; end += size) {
            clearControlEditionMemos();
            state = foldControlState(
              shuffled.slice(0, end),
              community.communityId,
              community.owner,
              floors,
              undefined,
              hints,
            );
            update(floors, state);
            hints = controlSnapshotHints(state, hints);
            if (end >= shuffled.length) break;
          }
          n++;
          const [a, b] = [view(state), view(straight)] as Record<string, unknown>[];
          for (const key of Object.keys(a!))
            if (encodeFolded(a![key]) !== encodeFolded(b![key])) {
              diffs[`${honest ? 'honest' : 'forks'} ${key}`] =
                (diffs[`${honest ? 'honest' : 'forks'} ${key}`] ?? 0) + 1;
            }
        },
      ),
      { numRuns: +(process.env.RUNS ?? 300) },
    );
  }
  console.log(n, diffs);
});
