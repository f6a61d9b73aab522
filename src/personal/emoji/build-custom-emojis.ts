import { emojiPackCoordinate, emojiPackEmojis, emojiPackTitle } from '#src/accounts/lists/emoji/emoji-pack.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { CustomEmoji } from './custom-emojis.ts';

/**
 * All emoji of a list: its own, then those of its packs. If different images have the same shortcode, those from packs
 * get their pack's identifier as a prefix.
 */
export function buildCustomEmojis(list: Pick<Rumor, 'tags'>, packs: readonly Rumor[]): CustomEmoji[] {
  const candidates = [
    ...emojiPackEmojis(list).map((emoji) => ({ emoji, prefix: '' })),
    ...packs.flatMap((pack) => {
      const identifier = pack.tags.find(([name]) => name === 'd')?.[1] ?? '';
      const packCoord = emojiPackCoordinate(pack.pubkey, identifier);
      const packName = emojiPackTitle(pack);
      // Shortcodes in texts can contain only letters, digits, underscores and dashes.
      const prefix = identifier.replaceAll(/[^a-zA-Z0-9_-]/g, '-');
      return emojiPackEmojis(pack).map((emoji) => ({ emoji: { ...emoji, packCoord, packName }, prefix }));
    }),
  ];
  const pictures = new Map<string, Set<string>>();
  for (const { emoji } of candidates) {
    pictures.set(emoji.shortcode, (pictures.get(emoji.shortcode) ?? new Set()).add(emoji.url));
  }
  const offered = new Map<string, CustomEmoji>();
  for (const { emoji, prefix } of candidates) {
    const isContested = (pictures.get(emoji.shortcode)?.size ?? 0) > 1;
    const shortcode = isContested && prefix ? `${prefix}-${emoji.shortcode}` : emoji.shortcode;
    if (!offered.has(shortcode)) offered.set(shortcode, { ...emoji, shortcode });
  }
  return [...offered.values()];
}
