import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '../types.ts';
import type { GuestbookContext } from './types.ts';
import { latestGuestbookStates, refoundSnapshot } from './latest-guestbook-states.ts';

/**
 * When to backdate the member's own join to, if it was lost with the change of roots; `undefined` if there is none to
 * restore.
 */
export function refoundRejoinMs(
  rumors: readonly PlainRumor[],
  context: GuestbookContext,
  member: Pubkey,
  owner: Pubkey,
): number | undefined {
  const { banned, live } = context;
  if (!live || member === owner || banned?.has(member)) return undefined;
  const entry = latestGuestbookStates(rumors, context).get(member);
  if (entry && entry.state !== 'refounded') return undefined;
  const liveMs = rumors.filter(({ streamPk }) => streamPk === live.pk).map(({ ms }) => ms);
  const firstMs = liveMs.reduce((first, ms) => Math.min(first, ms), Number.POSITIVE_INFINITY);
  return refoundSnapshot(rumors, context)?.cut ?? (Number.isFinite(firstMs) ? firstMs : undefined);
}
