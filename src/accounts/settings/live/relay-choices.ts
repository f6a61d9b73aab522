// Relays for search and messages are settings of this device and a published list of the account. What was chosen last
// holds, also when the list could not be published.
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { relayChoiceKey } from '#src/core/names/storage-keys.ts';
import { isNewerThanSynced } from '#src/core/relay/relay-list.ts';

/** The person has chosen them here. */
export const noteRelayChoice = (pubkey: string, kind: number): void => note(pubkey, kind, { updatedAt: nowSeconds() });

/** Whether an edition of the list is later than what holds here. From then on it does. */
export function takeRelayEdition({ created_at, id, kind, pubkey }: Rumor): boolean {
  const { eventId, updatedAt } = readLocalObject(relayChoiceKey(kind, pubkey)) ?? {};
  const last = {
    updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
    ...(typeof eventId === 'string' && { eventId }),
  };
  if (!isNewerThanSynced({ created_at, id }, last)) return false;
  note(pubkey, kind, { updatedAt: created_at, eventId: id });
  return true;
}

const note = (pubkey: string, kind: number, last: { readonly updatedAt: number; readonly eventId?: string }): void =>
  void writeLocal(relayChoiceKey(kind, pubkey), JSON.stringify(last));
