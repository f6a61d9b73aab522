// The relays for search and private messages are both settings of this device and a published list of the account. The
// latest choice applies, even if the list couldn't be published.
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { relayChoiceKey } from '#src/core/names/storage-keys.ts';
import { isNewerThanSynced } from '#src/core/relay/relay-list.ts';

/** Call it when the user has chosen relays on this device and they aren't published yet. */
export const noteRelayChoice = (pubkey: string, kind: number): void => note(pubkey, kind, { updatedAt: nowSeconds() });

/**
 * Call it when they are published. While a relay is silent, this edition and the next ones of other devices get old
 * timestamps.
 */
export const notePublishedRelays = ({ created_at, id, kind, pubkey }: Rumor): void =>
  note(pubkey, kind, { updatedAt: created_at, eventId: id });

/** Returns whether an edition of the list is newer than the current choice, and if so, makes it the current one. */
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
