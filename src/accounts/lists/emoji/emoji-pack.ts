// Emoji packs: named sets of custom emoji that any user can publish (NIP-51, kind 30030).
import type { Rumor } from '#src/core/contracts/events.ts';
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

/** By the pack's coordinate. Of two editions with the same timestamp, the first stays. */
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
