import { newestPackPerCoordinate } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { nextEditionSecs, queryStoreByAuthor } from '#src/accounts/lists/own/editions.ts';
import { queryAccountRelays } from '#src/accounts/lists/own/query-account-relays.ts';
import type { ListAccess } from '#src/accounts/lists/own/read-list.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { publishEvent } from '#src/core/publish/publish-event.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildEmojiPack, newPackIdentifier, type PackDraft } from './pack-draft.ts';
import { packAddress } from './use-emoji-list.ts';

const LATEST_UNKNOWN = {
  id: 'emojiPackDialog.latestUnknown',
  defaultMessage:
    'Not all of your relays answered, and one of them may have a newer version of this pack. Nothing was changed. Try again later.',
};

const READ_TIMEOUT_MS = 8_000;

/** Publishes a new pack, or the next edition of the edited one. Rejects with a translated message. */
export async function publishEmojiPack(
  access: ListAccess,
  draft: PackDraft,
  editing: Rumor | undefined,
): Promise<NostrEvent> {
  if (!editing) return publishEvent(access, buildEmojiPack(draft, newPackIdentifier(draft.name), undefined));
  const identifier = editing.tags.find(([tag]) => tag === 'd')?.[1] ?? '';
  const { isComplete, latest } = await fetchEmojiPack(access, identifier, editing);
  const created_at = nextEditionSecs(latest, isComplete, nowSeconds());
  return publishEvent(access, { ...buildEmojiPack(draft, identifier, latest, editing), prev: latest, created_at });
}

/**
 * Fetches the newest edition of one of the account's packs. Rejects if a relay that may have a newer one doesn't
 * answer.
 */
async function fetchEmojiPack({ eventStore, nostr, relays, user }: ListAccess, identifier: string, shown: Rumor) {
  const { kind, pubkey } = shown;
  const filter = { kinds: [kind], authors: [pubkey], '#d': [identifier], limit: 1 };
  const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
  const [{ answered, events, isComplete }, stored] = await Promise.all([
    queryAccountRelays(nostr, relays, [filter], signal),
    queryStoreByAuthor(eventStore, user.pubkey, [kind], signal),
  ]);
  // A relay that is gone for good must not prevent changes forever.
  const isSilent = (url: RelayUrl) => !answered.includes(url) && !isRelayCoolingDown(url);
  if (answered.length === 0 || relays.some(isSilent)) throw new Error(translate(LATEST_UNKNOWN));
  const packs = newestPackPerCoordinate<Rumor>([shown, ...events, ...stored.events]);
  return { isComplete, latest: packs.get(packAddress(shown)) ?? shown };
}
