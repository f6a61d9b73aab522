// The checks that all guestbook folds start with, and how they read which member a rumor is about.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { singleTagValue } from '../blobs/single-tag.ts';
import { ENCRYPTED_SEAL_KIND, GUESTBOOK_MEMBERSHIP_KIND } from '../kinds.ts';
import type { PlainRumor } from '../types.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { isXOnlyKey } from '../writers/x-only-key.ts';
import type { AdmissionContext } from './types.ts';

/** A rumor dated further in the future is ignored until the clock gets closer. */
export const MAX_AHEAD_MS = 3_600_000;

export function admittedRumors(
  rumors: readonly PlainRumor[],
  kinds: readonly number[],
  { nowMs, banned }: AdmissionContext,
): PlainRumor[] {
  return rumors.filter(
    ({ author, kind, ms, sealKind = ENCRYPTED_SEAL_KIND }) =>
      kinds.includes(kind) && ms <= nowMs + MAX_AHEAD_MS && sealKind === ENCRYPTED_SEAL_KIND && !banned?.has(author),
  );
}

const moderation = new WeakMap<readonly PlainRumor[], readonly PlainRumor[]>();

/** Everything except joins and leaves, which are nearly all entries in a large community. */
export function moderationRumors(rumors: readonly PlainRumor[]): readonly PlainRumor[] {
  const known = moderation.get(rumors);
  if (known) return known;
  const others = rumors.filter(({ kind }) => kind !== GUESTBOOK_MEMBERSHIP_KIND);
  moderation.set(rumors, others);
  return others;
}

const keys = new BoundedMap<string, boolean>(50_000);

/** `isXOnlyKey` with a cache, because the same members' keys are checked again and again. */
export const isValidXOnlyKey = (text: string): text is Pubkey => keys.recall(text, () => isXOnlyKey(text));

export const isCheckedKey = (text: string): boolean => keys.has(text);

/** Stores results of `isXOnlyKey`. */
export const noteCheckedKeys = (texts: readonly string[], areKeys: readonly boolean[]): void =>
  texts.forEach((text, at) => keys.set(text, areKeys[at] === true));

/** The member that a rumor is about; `undefined` if it names none or several. */
export function targetOf(rumor: PlainRumor): Pubkey | undefined {
  const target = singleTagValue(rumor.tags, 'p');
  if (typeof target !== 'string') return undefined;
  const key = target.toLowerCase();
  return isValidXOnlyKey(key) ? key : undefined;
}

interface Dated {
  readonly ms: number;
  readonly rumorId: string;
}

/** The later one wins; at the same time, the one with the lower id. */
export const isNewer = (a: Dated, b: Dated | undefined): boolean =>
  !b || a.ms > b.ms || (a.ms === b.ms && a.rumorId < b.rumorId);
