// What every fold of the guestbook asks of a rumor first, and how it reads whom the rumor is about.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { singleTagValue } from '../blobs/single-tag.ts';
import { ENCRYPTED_SEAL_KIND, GUESTBOOK_MEMBERSHIP_KIND } from '../kinds.ts';
import type { PlainRumor } from '../types.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { isXOnlyKey } from '../writers/x-only-key.ts';
import type { AdmissionContext } from './types.ts';

/** A rumor dated further ahead waits until the clock has come near enough. */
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

/** Without the joins and leaves, which in a large community are nearly all. */
export function moderationRumors(rumors: readonly PlainRumor[]): readonly PlainRumor[] {
  const known = moderation.get(rumors);
  if (known) return known;
  const others = rumors.filter(({ kind }) => kind !== GUESTBOOK_MEMBERSHIP_KIND);
  moderation.set(rumors, others);
  return others;
}

const keys = new BoundedMap<string, boolean>(50_000);

/** As `isXOnlyKey`, remembered: a community's members come by again and again. */
export const isValidXOnlyKey = (text: string): text is Pubkey => keys.recall(text, () => isXOnlyKey(text));

/** The member that a rumor is about; nothing when it names none, or more than one. */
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

/** The later one wins; of one moment, the one with the lower id. */
export const isNewer = (a: Dated, b: Dated | undefined): boolean =>
  !b || a.ms > b.ms || (a.ms === b.ms && a.rumorId < b.rumorId);
