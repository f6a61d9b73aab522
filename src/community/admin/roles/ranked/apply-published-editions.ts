import { linkOf } from '#src/community/protocol/editions/edition-link.ts';
import { floorOf } from '#src/community/protocol/editions/edition-floor.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { openedOf } from '#src/community/protocol/editions/opened-of.ts';
import type { ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { withRoles } from './role-order.ts';

/** The state after these editions, for the next step of the same change. `moved`: the role with a new rank. */
export function applyPublishedEditions(
  state: ControlState,
  rumors: readonly StreamRumor[],
  moved?: { readonly roleId: Hex64; readonly rank: string },
): ControlState {
  const heads = new Map(state.heads);
  const headEditions = new Map(state.headEditions);
  for (const edition of decodeControlEditions(rumors.map(openedOf))) {
    const { entity } = linkOf(edition);
    heads.set(entity, floorOf(edition));
    headEditions.set(entity, edition);
  }
  const { roster } = state;
  const roles =
    moved && roster.roles.map((role) => (role.roleId === moved.roleId ? { ...role, rank: moved.rank } : role));
  return { ...state, heads, headEditions, roster: roles ? withRoles(roster, roles) : roster };
}
