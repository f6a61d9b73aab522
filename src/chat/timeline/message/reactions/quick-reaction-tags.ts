// The user's quick reactions as tags of their list: ["reaction", key, image, emoji set].
import type { Rumor } from '#src/core/contracts/events.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';

export const QUICK_REACTIONS_KIND = 10_077;
const TAG = 'reaction';

export interface QuickReaction {
  /** An emoji, or the shortcode of a custom one between colons. */
  readonly key: string;
  readonly url?: string;
  /** The address of the emoji set that the image comes from. */
  readonly set?: string;
}

export function parseQuickReactionTags(event: Pick<Rumor, 'tags'> | null | undefined): QuickReaction[] {
  const reactions = new Map<string, QuickReaction>();
  for (const [name, key, address, set] of event?.tags ?? []) {
    if (name !== TAG || !key || reactions.has(key)) continue;
    const url = sanitizeMediaUrl(address);
    reactions.set(key, { key, ...(url && { url }), ...(url && set && { set }) });
  }
  return [...reactions.values()];
}

const quickReactionTags = (reactions: readonly QuickReaction[]): string[][] =>
  reactions.map(({ key, url, set }) => [TAG, key, ...(url ? [url, ...(set ? [set] : [])] : [])]);

/** Preserves all other tags of the list. */
export const buildQuickReactionListTags = (
  previous: Pick<Rumor, 'tags'> | undefined,
  reactions: readonly QuickReaction[],
): string[][] => [
  ...(previous?.tags ?? []).filter(([name]) => name !== TAG && name !== 'client'),
  ...quickReactionTags(reactions),
];
