import type { Role } from '../types.ts';

export function compareRoles(a: Role, b: Role): number {
  if (a.position !== b.position) return a.position - b.position;
  if (a.roleId === b.roleId) return 0;
  return a.roleId < b.roleId ? -1 : 1;
}

/** Reassigns the positions of `roles`, in order, to the same roles after a user has rearranged them. */
export function applyRoleOrder(
  roles: readonly Role[],
  reordered: readonly Role[],
): { readonly landing: readonly Role[]; readonly rendered: readonly Role[] } {
  const landing = reordered.map((role, index) => ({ ...role, position: roles[index]?.position ?? role.position }));
  return { landing, rendered: landing.toSorted(compareRoles) };
}

/**
 * Renumbers the roles from `position` on without gaps, in the order of the list. `undefined` if roles above that
 * position have been moved, or if none follow them.
 */
export function compactRolePositions(roles: readonly Role[], position: number): readonly Role[] | undefined {
  const above = roles.filter((role) => role.position < position);
  const following = roles.slice(above.length);
  const untouched = above.toSorted(compareRoles).every((role, index) => role === roles[index]);
  if (!untouched || following.length === 0) return undefined;
  const first = Math.min(...following.map((role) => role.position));
  return [...above, ...following.map((role, index) => ({ ...role, position: first + index }))];
}
