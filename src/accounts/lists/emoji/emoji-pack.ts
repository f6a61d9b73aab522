// Emoji packs: named sets of custom emoji that anybody can publish (NIP-51, kind 30030).
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { translate } from '#src/i18n/translate.ts';

export const EMOJI_PACK_KIND = 30_030;

const FALLBACK_NAME = { id: 'useEmojiPacks.fallbackName', defaultMessage: 'Emoji pack' };

export interface PackEmoji {
  readonly shortcode: string;
  readonly url: string;
}

type Pack = Pick<Rumor, 'tags'>;

export const emojiPackCoordinate = (pubkey: string, identifier: string): string =>
  `${EMOJI_PACK_KIND}:${pubkey}:${identifier}`;

/** The newest edition that the relays or this device have. */
export async function fetchEmojiPack(
  pool: Pick<RelayPool, 'query'>,
  store: Promise<EventStore>,
  pubkey: string,
  identifier: string,
  signal?: AbortSignal,
): Promise<Rumor | undefined> {
  const filters = [{ kinds: [EMOJI_PACK_KIND], authors: [pubkey], '#d': [identifier], limit: 1 }];
  const [found, stored] = await Promise.all([
    pool.query(filters, { signal }).catch((): Rumor[] => []),
    store.then((device) => device.query(filters, { signal })).catch((): Rumor[] => []),
  ]);
  return newestPackPerCoordinate([...found, ...stored]).get(emojiPackCoordinate(pubkey, identifier));
}

/** By the pack's address. Of two editions from one second the first stays. */
export function newestPackPerCoordinate<Event extends Rumor>(events: readonly Event[]): Map<string, Event> {
  const packs = new Map<string, Event>();
  for (const event of events) {
    const coordinate = emojiPackCoordinate(event.pubkey, valueOf(event, 'd'));
    const known = packs.get(coordinate);
    if (!known || event.created_at > known.created_at) packs.set(coordinate, event);
  }
  return packs;
}

export const emojiPackEmojis = ({ tags }: Pack): PackEmoji[] =>
  tags.flatMap(([name, shortcode, url]) => (name === 'emoji' && shortcode && url ? [{ shortcode, url }] : []));

export const emojiPackTitle = (pack: Pack): string =>
  valueOf(pack, 'title') || valueOf(pack, 'name') || valueOf(pack, 'd') || translate(FALLBACK_NAME);

export const emojiPackAbout = (pack: Pack): string | undefined => valueOf(pack, 'about') || undefined;

export const emojiPackImage = (pack: Pack): string | undefined =>
  sanitizeMediaUrl(valueOf(pack, 'image') || valueOf(pack, 'picture'));

const valueOf = ({ tags }: Pack, wanted: string): string => tags.find(([name]) => name === wanted)?.[1] ?? '';
