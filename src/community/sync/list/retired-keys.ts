import type { RetiredKey } from './types.ts';

/** The valid keys of a stored list. */
export const retiredKeysOf = <Key extends RetiredKey>(keys: readonly Key[] | undefined): readonly Key[] =>
  Array.isArray(keys) ? keys.filter((entry: Partial<Key> | null) => isRetiredKey(entry)) : [];

const isRetiredKey = (entry: Partial<RetiredKey> | null): boolean =>
  typeof entry?.key === 'string' && typeof entry.epoch === 'number';
