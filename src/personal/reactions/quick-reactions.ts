import type { FrequentReaction } from './frequent-reactions.ts';

/** Offered before somebody has habits. */
const DEFAULT_QUICK_REACTIONS = ['👍', '❤️', '😂', '🎉', '😮', '😢'].map((key) => ({ key }));

interface Reaction {
  readonly key: string;
  readonly url?: string | undefined;
}

export type QuickReactionSlot<Pinned extends Reaction> = (Pinned | Reaction) & { readonly pinned: boolean };

/** The reactions to offer first: those that the person has pinned, then those used most, then the usual ones. */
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
