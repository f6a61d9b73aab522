import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MemberRolesChange } from '#src/community/admin/roles/edits/member-roles.ts';
import type { Grant, Hex64 } from '#src/community/protocol/types.ts';

interface RoleEdit {
  readonly member: Pubkey;
  readonly roleId: Hex64;
  readonly isOn: boolean;
  /** Whether it is stored. The edit is dropped once the next grants are loaded. */
  readonly isSaved: boolean;
}

/**
 * The members' roles including unsaved changes. Others may change the same member concurrently, so each change is
 * stored and written individually instead of as a list.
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
  /** Resolves to whether the change was saved. Does nothing while another change of the same role is being saved. */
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
