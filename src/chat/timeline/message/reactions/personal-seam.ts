import type { QuickReaction } from './quick-reaction-tags.ts';
export interface FrequentReaction { readonly key: string; readonly url?: string; readonly pickerId?: string; readonly count: number; readonly usedAt: number }
export const countReactionUse = (_pubkey: string | undefined, _key: string, _url?: string, _pickerId?: string): void => {};
export const useFrequentReactions = (_pubkey: string | undefined): readonly FrequentReaction[] => [];
export const buildQuickReactions = (_frequent: readonly FrequentReaction[], pinned: readonly QuickReaction[], limit: number) =>
  [...pinned.map((p) => ({ ...p, pinned: true })), ...['👍', '❤️', '😂', '🎉', '😮', '😢'].map((key) => ({ key, url: undefined as string | undefined, pinned: false }))].slice(0, limit);
