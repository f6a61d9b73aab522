import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MemberRolesChange } from '#src/community/admin/roles/edits/member-roles.ts';
import type { Grant, Hex64 } from '#src/community/protocol/types.ts';

interface RoleEdit {
  readonly member: Pubkey;
  readonly roleId: Hex64;
  readonly isOn: boolean;
  /** The grants that are read next have it. */
  readonly isSaved: boolean;
}

/**
 * The roles of members, as they will be once what was just changed has been stored. Others may change the same member
 * meanwhile, so only the change itself is kept and written, never a whole list.
 */
export function usePendingRoleEdits(grants: readonly Grant[], save: (change: MemberRolesChange) => Promise<unknown>) {
  const [edits, setEdits] = useState<readonly RoleEdit[]>([]);
  const [seenGrants, setSeenGrants] = useState(grants);
  if (grants !== seenGrants) {
    setSeenGrants(grants);
    setEdits(edits.filter(({ isSaved }) => !isSaved));
  }

  const rolesFor = (member: Pubkey): readonly Hex64[] =>
    edits
      .filter((edit) => edit.member === member)
      .reduce(withEdit, grants.find((grant) => grant.member === member)?.roleIds ?? []);
  const isPending = (member: Pubkey, roleId: Hex64): boolean =>
    edits.some((edit) => !edit.isSaved && edit.member === member && edit.roleId === roleId);
  /** Whether it has been stored; not while another change of the same role is still on its way. */
  const toggle = async (member: Pubkey, roleId: Hex64, isOn: boolean): Promise<boolean> => {
    if (isPending(member, roleId)) return false;
    const edit: RoleEdit = { member, roleId, isOn, isSaved: false };
    setEdits((known) => [...known, edit]);
    const settle = (...saved: readonly RoleEdit[]) =>
      setEdits((known) => known.flatMap((each) => (each === edit ? saved : each)));
    try {
      await save({ member, change: (held) => withEdit(held, edit) });
    } catch (error) {
      settle();
      throw error;
    }
    settle({ ...edit, isSaved: true });
    return true;
  };
  return { rolesFor, toggle, isPending };
}

function withEdit(held: readonly Hex64[], { isOn, roleId }: Pick<RoleEdit, 'isOn' | 'roleId'>): readonly Hex64[] {
  const others = held.filter((id) => id !== roleId);
  return isOn ? [...others, roleId] : others;
}
