import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { type ApplyFormAddress, fetchApplyForm } from './apply-form.ts';
import { findSignpost } from './form-signpost.ts';
import type { PublishedApplyForm } from './types.ts';

/** On the first attempt, new users don't wait longer for a silent relay if another one answers. */
export const FIRST_READ_MS = 3_000;

/**
 * Finds a community's form, given only the address in the settings. If the owner has published another address, that
 * one counts. `null` if there is no form. Rejects if no relay answered.
 */
export async function findApplyForm(
  pool: ReadingPool,
  communityId: string,
  address: ApplyFormAddress,
  signal: AbortSignal,
): Promise<PublishedApplyForm | null> {
  const find = (timeoutMs?: number) => findOnce(pool, communityId, address, signal, timeoutMs);
  const form = await find(FIRST_READ_MS).catch(() => null);
  // Members who were banned since can read what is sent to a form that has moved. So it is worth waiting for the
  // owner's signpost.
  return form && (form.formerPubkeys || !form.descriptor.movedTo) ? form : find();
}

async function findOnce(
  pool: ReadingPool,
  communityId: string,
  { pubkey, relays }: ApplyFormAddress,
  signal: AbortSignal,
  timeoutMs: number | undefined,
): Promise<PublishedApplyForm | null> {
  const atAddress = fetchApplyForm(pool, pubkey, relays, signal, timeoutMs);
  atAddress.catch(() => {}); // An error only matters if the owner hasn't named another form.
  const signpost = await findSignpost(pool, communityId, relays, signal, timeoutMs);
  if (!signpost) return atAddress;
  const { form, formerForms } = signpost;
  const allRelays = [...new Set([...relays, ...signpost.relays])];
  const present = await (form === pubkey ? atAddress : fetchApplyForm(pool, form, allRelays, signal, timeoutMs));
  const formerPubkeys = [...new Set([...formerForms, pubkey])].filter((former) => former !== form);
  return present && { ...present, formerPubkeys };
}
