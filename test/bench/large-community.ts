// A community after years of activity: the owner and nine admins have written 10,000 control editions.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CommunityFixture } from '#src/community/protocol/editions/community.fixture.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { PERMISSIONS, STAFF_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { PermissionOverwrite } from '#src/community/protocol/types.ts';

/**
 * The loop below stops at this number. It checks only between rounds, and a round can write up to
 * eight editions, so the result may be slightly larger.
 */
const EDITIONS = 10_000;
const ROLES = 40;
const ADMINS = 9;

/**
 * Hashing a name gives a 32-byte id that is the same in every run and wherever the name is used
 * again.
 */
const idOf = (name: string): string => bytesToHex(sha256(utf8ToBytes(name)));
const memberOf = (index: number): Pubkey => idOf(`member ${index}`) as Pubkey;

export function buildLargeCommunity(): CommunityFixture {
  const community = new CommunityFixture(true);
  const { editions, ids, owner } = community;
  // Ten writers, with the owner at index 0 and members 0 to 8 after that. `writerOf` goes round
  // them, so index 23 belongs to the writer at index 3.
  const writers = [owner, ...Array.from({ length: ADMINS }, (_, index) => memberOf(index))];
  const writerOf = (index: number): Pubkey => writers[index % writers.length] ?? owner;
  const roles = Array.from({ length: ROLES }, (_, index) => idOf(`role ${index}`));

  community.write(owner, EDITION.role, ids.everyone, serializeEveryone(PERMISSIONS.VIEW_CHANNEL));
  // Role 0 is the staff role, the others may only mention everyone. Ranks run from `10x` to `49x`,
  // all with two digits, so they sort as text in the same order as their numbers.
  roles.forEach((roleId, index) => {
    const permissions = index === 0 ? STAFF_PERMISSIONS : PERMISSIONS.MENTION_EVERYONE;
    const role = { roleId, name: `role ${index}`, rank: `${10 + index}x`, permissions, color: 0 };
    community.write(owner, EDITION.role, roleId, serializeRoleV2(role));
  });
  const grant = (author: Pubkey, member: Pubkey, roleIds: string[]) =>
    community.write(author, EDITION.grant, ids.grant(member), serializeGrant({ member, roleIds }));
  // The admins get the staff role before the loop, where they start to write. The owner, first in
  // `writers`, is skipped.
  for (const admin of writers.slice(1)) grant(owner, admin, roles.slice(0, 1));

  const banned = [memberOf(100), memberOf(200)];
  // `community.write` has to add to `editions`, or the loop would never end. 50 editions exist
  // before the first round.
  for (let index = 0; editions.length < EDITIONS; index++) {
    const author = writerOf(index);
    const channel = idOf(`channel ${index % 300}`);
    // Picks from roles 1 to 39, so the loop never hands out the staff role.
    const roleId = roles[1 + (index % (ROLES - 1))] ?? '';
    // Goes through members 100 to 4,599 and then starts again: index 4,500 writes a second grant
    // for member 100.
    grant(author, memberOf(100 + (index % 4_500)), [roleId]);
    // Names repeat after 300, so index 300 writes channel 0 again under a new name.
    if (index % 4 === 0) {
      const content = { name: `channel ${index}`, private: false, topic: 'what we talk about' };
      community.write(author, EDITION.channel, channel, JSON.stringify(content));
    }
    if (index % 6 === 0)
      community.write(author, EDITION.pins, ids.pins(channel), JSON.stringify([idOf(`pin ${index}`)]));
    // With ten writers, every tenth index falls to the owner. The overwrites here and the editions
    // in the block below are therefore all the owner's.
    if (index % 10 === 0) {
      const overwrite: PermissionOverwrite = {
        scope: channel,
        target: { kind: 'role', id: roleId },
        allow: 0n,
        deny: PERMISSIONS.SEND_MESSAGES,
      };
      community.write(author, EDITION.overwrite, ids.overwrite(overwrite), serializeOverwrite(overwrite));
    }
    if (index % 40 === 0) {
      // Each ban list holds all earlier bans as well: three members at index 0, four at index 40.
      // The new ones have numbers from 5,000, beyond the members who get grants here.
      banned.push(memberOf(5_000 + index));
      community.write(author, EDITION.banList, ids.banList, JSON.stringify(banned));
      community.write(author, EDITION.metadata, ids.community, JSON.stringify({ name: `name ${index}` }));
      community.write(author, EDITION.inviteLinks, ids.inviteLinks(author), JSON.stringify([idOf(`link ${index}`)]));
      community.write(author, EDITION.category, idOf(`category ${index}`), JSON.stringify({ name: 'category' }));
    }
  }
  return community;
}
