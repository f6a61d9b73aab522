// Counts how often each account uses which emoji. The counts are stored on the device and synced with the settings.
import { useSyncExternalStore } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { frequentReactionsKey } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';

export interface FrequentReaction {
  /** As it is sent: an emoji, or the shortcode of a custom one between colons. */
  readonly key: string;
  /** Image of a custom emoji. */
  readonly url?: string | undefined;
  /** Id in the emoji data, or the shortcode of a custom emoji. */
  readonly pickerId?: string | undefined;
  readonly count: number;
  /** Unix seconds. */
  readonly usedAt: number;
}

const MAX_REACTIONS = 32;
const NONE: readonly FrequentReaction[] = [];

/** By account. */
const lists = new Map<string, readonly FrequentReaction[]>();
const changed = new Listeners();
const counted = new Listeners<[pubkey: string]>();

/** Most used first. */
export function getFrequentReactions(pubkey: string | undefined): readonly FrequentReaction[] {
  if (!pubkey) return NONE;
  const known = lists.get(pubkey);
  if (known) return known;
  if (lists.size === 0) registerExitReset('frequent reactions', clearFrequentReactionsCache);
  const stored = parseStored(readLocal(frequentReactionsKey(pubkey)));
  lists.set(pubkey, stored);
  return stored;
}

export const useFrequentReactions = (pubkey: string | undefined): readonly FrequentReaction[] =>
  useSyncExternalStore(
    (listener) => changed.subscribe(listener),
    () => getFrequentReactions(pubkey),
    () => NONE,
  );

export function countReactionUse(pubkey: string | undefined, key: string, url?: string, pickerId?: string): void {
  if (!pubkey || !key) return;
  const list = getFrequentReactions(pubkey);
  const known = list.find((reaction) => reaction.key === key);
  const reaction: FrequentReaction = {
    key,
    url: url ?? known?.url,
    pickerId: pickerId ?? known?.pickerId,
    count: (known?.count ?? 0) + 1,
    usedAt: nowSeconds(),
  };
  write(pubkey, known ? list.map((each) => (each === known ? reaction : each)) : [...list, reaction]);
  counted.notify(pubkey);
}

/** Adds the counts of another device. Each emoji keeps the larger count and the later use. */
export function mergeFrequentReactions(pubkey: string | undefined, remote: readonly FrequentReaction[]): void {
  if (!pubkey) return;
  const list = getFrequentReactions(pubkey);
  const merged = new Map(list.map((reaction) => [reaction.key, reaction]));
  for (const theirs of remote.filter(isFrequentReaction)) {
    const ours = merged.get(theirs.key);
    merged.set(theirs.key, ours ? mergeReaction(ours, theirs) : theirs);
  }
  const isNews = merged.size > list.length || list.some((reaction) => merged.get(reaction.key) !== reaction);
  if (isNews) write(pubkey, [...merged.values()]);
}

/** Notifies about every counted use, but not about merged counts from the account's other devices. */
export const onFrequentReactionCounted = (listener: (pubkey: string) => void): Release => counted.subscribe(listener);

export const clearFrequentReactionsCache = (): void => lists.clear();

function mergeReaction(ours: FrequentReaction, theirs: FrequentReaction): FrequentReaction {
  const merged = {
    key: ours.key,
    url: ours.url ?? theirs.url,
    pickerId: ours.pickerId ?? theirs.pickerId,
    count: Math.max(ours.count, theirs.count),
    usedAt: Math.max(ours.usedAt, theirs.usedAt || 0),
  };
  const isSame =
    merged.url === ours.url &&
    merged.pickerId === ours.pickerId &&
    merged.count === ours.count &&
    merged.usedAt === ours.usedAt;
  return isSame ? ours : merged;
}

function write(pubkey: string, reactions: readonly FrequentReaction[]): void {
  const list = reactions.toSorted((a, b) => b.count - a.count || b.usedAt - a.usedAt).slice(0, MAX_REACTIONS);
  lists.set(pubkey, list);
  writeLocal(frequentReactionsKey(pubkey), JSON.stringify(list));
  changed.notify();
}

function parseStored(text: string | null): readonly FrequentReaction[] {
  try {
    const list: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(list) ? list.filter(isFrequentReaction) : NONE;
  } catch {
    return NONE;
  }
}

function isFrequentReaction(value: unknown): value is FrequentReaction {
  const { key, count } = (value ?? {}) as Partial<FrequentReaction>;
  return typeof key === 'string' && key !== '' && Number.isFinite(count);
}
