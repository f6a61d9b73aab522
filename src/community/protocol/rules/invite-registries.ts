// While others hold live invite links, whoever is shut out of a community can come back through one of them.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';

/** Whether somebody besides the creator and the `except` members has live invite links. */
export function hasOtherInviteRegistries(
  { registriesByCreator }: Pick<ControlState, 'registriesByCreator'>,
  creator: Pubkey,
  except: Iterable<Pubkey> = [],
): boolean {
  const ignored = new Set([creator, ...except]);
  return [...registriesByCreator].some(([member, links]) => links.length > 0 && !ignored.has(member));
}
