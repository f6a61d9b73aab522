// For tests: random histories of a community with an owner, two admins and two ordinary members. Some of them write
// without having received the newest editions.
import { bytesToHex } from '@noble/hashes/utils.js';
import fc from 'fast-check';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CommunityFixture, idOf, keyOf } from '../editions/community.fixture.ts';
import { EDITION } from '../kinds.ts';
import { serializeGrant } from '../roster/grant-content.ts';
import { serializeChannelSync, serializeOverwrite } from '../roster/overwrite-content.ts';
import { PERMISSIONS as P, STAFF_PERMISSIONS } from '../roster/permissions.ts';
import { serializeEveryone, serializeRoleDeletion, serializeRoleV1, serializeRoleV2 } from '../roster/role-content.ts';
import { serializeTenure } from '../roster/tenure-content.ts';
import type { Hex64, PermissionOverwrite } from '../types.ts';

const MEMBERS = ['0', '1', '2', '3', '4'].map(keyOf);
const ROLES = ['a', 'b', 'c'].map(idOf);
const CHANNELS = ['d', 'e'].map(idOf);
const CATEGORY = idOf('f');

interface Deed {
  readonly author: Pubkey;
  readonly member: Pubkey;
  readonly members: readonly Pubkey[];
  readonly role: Hex64;
  readonly roles: readonly Hex64[];
  readonly channel: Hex64;
  readonly number: number;
}

type Edition = readonly [kind: string, entity: Hex64, content: string];

export const roleOf = (roleId: Hex64, number: number, isRanked: boolean): Edition => {
  const permissions = number === 4 ? P.PIN_MESSAGES : STAFF_PERMISSIONS;
  const role = { roleId, name: `role ${number}`, position: number, rank: String(number), permissions, color: 0 };
  return isRanked
    ? [EDITION.role, roleId, serializeRoleV2(role)]
    : [EDITION.legacyRole, roleId, serializeRoleV1({ ...role, scope: { kind: 'server' } })];
};

export const grantOf = ({ ids }: CommunityFixture, member: Pubkey, roleIds: readonly Hex64[]): Edition => [
  EDITION.grant,
  ids.grant(member),
  serializeGrant({ member, roleIds }),
];

/** Actions that are possible in any community. */
const DEEDS: Readonly<Record<string, (deed: Deed, community: CommunityFixture) => Edition>> = {
  role: ({ number, role }, { isRanked }) => roleOf(role, number, isRanked),
  grant: ({ member, roles }, community) => grantOf(community, member, roles),
  ban: ({ members }, { ids }) => [EDITION.banList, ids.banList, JSON.stringify(members)],
  rename: ({ number }, { ids }) => [EDITION.metadata, ids.community, JSON.stringify({ name: `name ${number}` })],
  channel: ({ channel, number }) => {
    const content = { name: `channel ${number}`, private: false, ...(number === 4 && { deleted: true }) };
    return [EDITION.channel, channel, JSON.stringify(content)];
  },
  pin: ({ channel, number }, { ids }) => [EDITION.pins, ids.pins(channel), JSON.stringify([number])],
  invite: ({ author, role }, { ids }) => [EDITION.inviteLinks, ids.inviteLinks(author), JSON.stringify([role])],
};

/** Actions that only exist with ranked roles. */
const RANKED_DEEDS: typeof DEEDS = {
  everyone: ({ number }, { ids }) => [EDITION.role, ids.everyone, serializeEveryone(BigInt(number) * P.SEND_MESSAGES)],
  deleteRole: ({ role }) => [EDITION.role, role, serializeRoleDeletion(role)],
  overwrite: ({ channel, member, number }, { ids }) => {
    const scope = number > 2 ? channel : CATEGORY;
    const deny = number === 1 ? 0n : P.SEND_MESSAGES;
    const overwrite: PermissionOverwrite = { scope, target: { kind: 'member', id: member }, allow: 0n, deny };
    return [EDITION.overwrite, ids.overwrite(overwrite), serializeOverwrite(overwrite)];
  },
  sync: ({ channel, number }, { ids }) => {
    const content = serializeChannelSync(channel, number > 1 ? CATEGORY : undefined);
    return [EDITION.channelSync, ids.sync(channel), content];
  },
  tenure: ({ author, member, number }, { editions, ids }) => {
    const heads = editions.filter((edition) => edition.author === member).map(({ selfHash }) => bytesToHex(selfHash));
    const sealed = [{ rank: String(number), permissions: STAFF_PERMISSIONS, heads }];
    return [EDITION.tenure, ids.tenure(member, author), serializeTenure(member, sealed)];
  },
  category: ({ number }) => {
    return [EDITION.category, CATEGORY, JSON.stringify({ name: `category ${number}`, deleted: number === 4 })];
  },
};

const deedsOf = (isRanked: boolean) => {
  const deeds = { ...DEEDS, ...(isRanked && RANKED_DEEDS) };
  return fc.record({
    what: fc.constantFrom(...Object.values(deeds), DEEDS.grant, DEEDS.ban),
    author: fc.oneof(fc.constantFrom(...MEMBERS.slice(0, 3)), fc.constantFrom(...MEMBERS)),
    member: fc.constantFrom(...MEMBERS),
    members: fc.subarray(MEMBERS),
    role: fc.constantFrom(...ROLES),
    roles: fc.subarray(ROLES),
    channel: fc.constantFrom(...CHANNELS),
    number: fc.integer({ min: 1, max: 4 }),
    unseen: fc.oneof({ weight: 2, arbitrary: fc.constant(0) }, fc.nat(3)),
  });
};

/** A random next action: its author and the edition that they write. */
export const randomDeed = (
  isRanked: boolean,
): fc.Arbitrary<(community: CommunityFixture) => { readonly author: Pubkey; readonly edition: Edition }> =>
  deedsOf(isRanked).map(({ what, ...rest }) => (community) => ({
    author: rest.author,
    edition: what?.(rest, community) ?? grantOf(community, rest.member, rest.roles),
  }));

export function randomHistory(isRanked: boolean, maxLength = 30): fc.Arbitrary<CommunityFixture> {
  return fc.array(deedsOf(isRanked), { minLength: 1, maxLength }).map((history) => {
    const community = new CommunityFixture(isRanked);
    const { editions, ids, owner } = community;
    community.write(owner, EDITION.metadata, ids.community, '{"name":"harbour"}');
    if (isRanked) community.write(owner, EDITION.role, ids.everyone, serializeEveryone(P.SEND_MESSAGES));
    for (const [index, roleId] of ROLES.slice(0, 2).entries()) {
      community.write(owner, ...roleOf(roleId, index + 1, isRanked));
      community.write(owner, ...grantOf(community, MEMBERS[index + 1] ?? owner, [roleId]));
    }
    for (const { unseen, what, ...rest } of history) {
      const [kind, entity, content] = what?.(rest, community) ?? grantOf(community, rest.member, rest.roles);
      const seen = editions.filter((edition) => bytesToHex(edition.entityId) === entity).slice(0, -unseen || undefined);
      community.write(rest.author, kind, entity, content, { after: seen.at(-1) ?? null });
    }
    return community;
  });
}
