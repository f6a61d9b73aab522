import { MOVE_MESSAGES_ROLE_FLAG, moveMessagesAllowed } from '#src/community/protocol/roster/move-messages.ts';
import type { Role } from '#src/community/protocol/types.ts';

type Rights = Pick<Role, 'permissions' | 'extra'>;

export interface ChosenRights {
  readonly permissions: bigint;
  readonly movesMessages: boolean;
}

/**
 * Applies the changes made in a form to the current permissions. Others may have revoked a permission while the form
 * was open, and saving a new colour must not restore it.
 */
export function mergeRights(opened: Rights, present: Rights, chosen: ChosenRights): Required<Rights> {
  const given = chosen.permissions & ~opened.permissions;
  const taken = opened.permissions & ~chosen.permissions;
  const isMovingChanged = chosen.movesMessages !== moveMessagesAllowed(opened);
  return {
    permissions: (present.permissions & ~taken) | given,
    extra: {
      ...present.extra,
      [MOVE_MESSAGES_ROLE_FLAG]: isMovingChanged ? chosen.movesMessages : moveMessagesAllowed(present),
    },
  };
}

/** Applies the changes made in a form, given the values that it was opened with, to the current values. */
export function mergeFields<Fields extends object>(opened: Fields, present: Fields, chosen: Fields): Fields {
  const before = new Map<string, unknown>(Object.entries(opened));
  const changes = Object.entries(chosen).filter(([name, value]) => value !== before.get(name));
  return { ...present, ...(Object.fromEntries(changes) as Partial<Fields>) };
}
