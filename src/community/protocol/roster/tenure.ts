import type { Hex64, SealedTenure } from '../types.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

/** Whether a manager has vouched for this particular edition of the member. */
export function isTenureServed(sealed: SealedTenure | undefined, member: Pubkey, editionHash: Hex64): boolean {
  return sealed?.get(member)?.some((entry) => entry.heads.has(editionHash)) ?? false;
}

/** The permissions that the member's tenure gives this edition for acting on something at `position`. */
export function tenureBitsFor(
  sealed: SealedTenure | undefined,
  member: Pubkey,
  editionHash: Hex64,
  position: number,
): bigint {
  return (sealed?.get(member) ?? [])
    .filter((entry) => entry.position < position && entry.heads.has(editionHash))
    .reduce((bits, entry) => bits | entry.bits, 0n);
}
