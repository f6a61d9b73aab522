// New keys for a community break the invite links of members who don't renew them, so whoever brings new keys asks first
// whether there are any.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';

export function hasOtherInviteRegistries(
  state: ControlState,
  creator: Pubkey,
  except: Pubkey | readonly Pubkey[] = [],
): boolean {
  const known = new Set([creator, ...[except].flat()]);
  return [...state.registriesByCreator].some(([other, links]) => !known.has(other) && links.length > 0);
}

/** Whether nobody else has live invite links; `force` goes ahead all the same. */
export const isSoleInviteRegistrar = (
  state: ControlState | undefined,
  creator: Pubkey,
  except?: Pubkey | readonly Pubkey[],
  force = false,
): boolean => state !== undefined && (force || !hasOtherInviteRegistries(state, creator, except));
