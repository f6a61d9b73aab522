// Relays for search and messages are settings of this device and a published list of the account. What was chosen last
// holds, also when the list could not be published.
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { relayChoiceKey } from '#src/core/names/storage-keys.ts';
import { isNewerThanSynced } from '#src/core/relay/relay-list.ts';

/** The person has chosen them here, and they are not published yet. */
export const noteRelayChoice = (pubkey: string, kind: number): void => note(pubkey, kind, { updatedAt: nowSeconds() });

/** They are published. While a relay is silent, that edition and the next ones of other devices are dated long ago. */
export const notePublishedRelays = ({ created_at, id, kind, pubkey }: Rumor): void =>
  note(pubkey, kind, { updatedAt: created_at, eventId: id });

/** Whether an edition of the list is later than what holds here. From then on it does. */
export function takeRelayEdition(event: Rumor): boolean {
  const { eventId, updatedAt } = readLocalObject(relayChoiceKey(event.kind, event.pubkey)) ?? {};
  const last = {
    updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
    ...(typeof eventId === 'string' && { eventId }),
  };
  if (!isNewerThanSynced(event, last)) return false;
  notePublishedRelays(event);
  return true;
}

const note = (pubkey: string, kind: number, last: { readonly updatedAt: number; readonly eventId?: string }): void =>
  void writeLocal(relayChoiceKey(kind, pubkey), JSON.stringify(last));
