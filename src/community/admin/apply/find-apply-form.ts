import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { type ApplyFormAddress, fetchApplyForm } from './apply-form.ts';
import { findSignpost } from './form-signpost.ts';
import type { PublishedApplyForm } from './types.ts';

/** Whoever comes to the gate waits no longer for a silent relay, as long as another one answers. */
export const FIRST_LOOK_MS = 3_000;

/**
 * The form of a community, for who has only the address in the settings. Where its owner has said which form it is, that one
 * counts; null when there is none. Fails when no relay has answered.
 */
export async function findApplyForm(
  pool: ReadingPool,
  communityId: string,
  address: ApplyFormAddress,
  signal: AbortSignal,
): Promise<PublishedApplyForm | null> {
  const find = (timeoutMs?: number) => findOnce(pool, communityId, address, signal, timeoutMs);
  const form = await find(FIRST_LOOK_MS).catch(() => null);
  // Whoever is banned by now can read what is sent to a form that has moved. So the owner's word is worth the wait.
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
  atAddress.catch(() => {}); // It only matters where the owner has named no other.
  const signpost = await findSignpost(pool, communityId, relays, signal, timeoutMs);
  if (!signpost) return atAddress;
  const { form, formerForms } = signpost;
  const allRelays = [...new Set([...relays, ...signpost.relays])];
  const present = await (form === pubkey ? atAddress : fetchApplyForm(pool, form, allRelays, signal, timeoutMs));
  const formerPubkeys = [...new Set([...formerForms, pubkey])].filter((former) => former !== form);
  return present && { ...present, formerPubkeys };
}
