import type { CustomEmoji, EmojiSection } from './custom-emojis.ts';

/** Grouped by source. Sources are in the order of their first emoji. */
export function groupCustomEmojiSections(emojis: readonly CustomEmoji[]): EmojiSection[] {
  const sections = new Map<string, EmojiSection & { readonly emojis: CustomEmoji[] }>();
  for (const emoji of emojis) {
    const { workspace, packCoord = '', packName } = emoji;
    const key = workspace ? 'workspace' : packCoord;
    const known = sections.get(key);
    if (known) known.emojis.push(emoji);
    else if (workspace) sections.set(key, { key, source: 'workspace', emojis: [emoji] });
    else if (!packCoord) sections.set(key, { key, source: 'list', emojis: [emoji] });
    else sections.set(key, { key, source: 'pack', name: packName || identifierOf(packCoord), emojis: [emoji] });
  }
  return [...sections.values()];
}

const identifierOf = (address: string): string | undefined => /^\d+:[0-9a-f]{64}:(.+)$/s.exec(address)?.[1];
