import type { FrequentReaction } from './frequent-reactions.ts';

/** For users who haven't used any yet. */
const DEFAULT_QUICK_REACTIONS = ['👍', '❤️', '😂', '🎉', '😮', '😢'].map((key) => ({ key }));

interface Reaction {
  readonly key: string;
  readonly url?: string | undefined;
}

export type QuickReactionSlot<Pinned extends Reaction> = (Pinned | Reaction) & { readonly pinned: boolean };

/** The reactions to offer first: pinned ones, then the most used, then the default ones. */
export function buildQuickReactions<Pinned extends Reaction>(
  frequent: readonly FrequentReaction[],
  pinned: readonly Pinned[],
  limit: number,
): QuickReactionSlot<Pinned>[] {
  const slots = new Map<string, QuickReactionSlot<Pinned>>();
  const add = (reaction: Pinned | Reaction, isPinned: boolean) => {
    if (slots.size < limit && !slots.has(reaction.key)) slots.set(reaction.key, { ...reaction, pinned: isPinned });
  };
  for (const reaction of pinned) add(reaction, true);
  for (const { key, url } of frequent) add(url ? { key, url } : { key }, false);
  for (const reaction of DEFAULT_QUICK_REACTIONS) add(reaction, false);
  return [...slots.values()];
}
