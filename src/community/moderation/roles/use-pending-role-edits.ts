import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Grant, Hex64 } from '#src/community/protocol/types.ts';

type RolesByMember = ReadonlyMap<Pubkey, readonly Hex64[]>;

const editKey = (member: Pubkey, roleId: Hex64): string => `${member}:${roleId}`;
const NONE: readonly Hex64[] = [];

export interface RoleWrite {
  readonly member: Pubkey;
  readonly roleIds: readonly Hex64[];
}

/** The roles of members, as they will be once what was just changed has been stored. */
export function usePendingRoleEdits(grants: readonly Grant[], save: (write: RoleWrite) => Promise<unknown>) {
  const [expected, setExpected] = useState<RolesByMember>(new Map());
  const [inFlight, setInFlight] = useState<ReadonlySet<string>>(new Set());
  const [seenGrants, setSeenGrants] = useState(grants);
  const stored = (member: Pubkey) => grants.find((grant) => grant.member === member)?.roleIds ?? NONE;
  if (grants !== seenGrants) {
    setSeenGrants(grants);
    setExpected(new Map([...expected].filter(([member, roleIds]) => !isSameRoles(roleIds, stored(member)))));
  }

  const rolesFor = (member: Pubkey): readonly Hex64[] => expected.get(member) ?? stored(member);
  const expect = (member: Pubkey, roleIds: readonly Hex64[] | undefined) =>
    setExpected((known) => {
      const next = new Map(known);
      if (roleIds) next.set(member, roleIds);
      else next.delete(member);
      return next;
    });
  /** The member's new roles; nothing while the same change is still on its way. */
  const toggle = async (member: Pubkey, roleId: Hex64, isOn: boolean): Promise<readonly Hex64[] | undefined> => {
    const key = editKey(member, roleId);
    if (inFlight.has(key)) return undefined;
    const others = rolesFor(member).filter((id) => id !== roleId);
    const next = isOn ? [...others, roleId] : others;
    const earlier = expected.get(member);
    expect(member, next);
    setInFlight((known) => new Set(known).add(key));
    try {
      await save({ member, roleIds: next });
      return next;
    } catch (error) {
      expect(member, earlier);
      throw error;
    } finally {
      setInFlight((known) => new Set([...known].filter((each) => each !== key)));
    }
  };
  return { rolesFor, toggle, isPending: (member: Pubkey, roleId: Hex64) => inFlight.has(editKey(member, roleId)) };
}

const isSameRoles = (a: readonly Hex64[], b: readonly Hex64[]): boolean =>
  a.length === b.length && a.every((id) => b.includes(id));
