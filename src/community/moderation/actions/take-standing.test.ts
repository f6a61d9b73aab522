import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Role } from '#src/community/protocol/types.ts';
import { keepsRoles } from './take-standing.ts';

const [owner, guard, host, ann] = ['0', '1', '2', '3'].map((digit) => digit.repeat(64) as Pubkey) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];

test.each([
  ['false if the moderator can manage roles', P.KICK | P.MANAGE_ROLES, host, false],
  ['true if the moderator can only kick', P.KICK, host, true],
  ['false for a member without roles', P.KICK, ann, false],
])('keepsRoles of a kicked member is %s', (_, permissions, member, isKept) => {
  const roleOf = (roleId: string, position: number, bits: bigint) =>
    ({ roleId, name: roleId, position, permissions: bits, scope: { kind: 'server' }, color: 0 }) as Role;
  const state = controlStateWith({
    ownerHex: owner,
    roster: {
      roles: [roleOf('guards', 1, permissions), roleOf('hosts', 2, 0n)],
      grants: [
        { member: guard, roleIds: ['guards'] },
        { member: host, roleIds: ['hosts'] },
      ],
    },
  });
  expect(keepsRoles(state, guard, member)).toBe(isKept);
});
