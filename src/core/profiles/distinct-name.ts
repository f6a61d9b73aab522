// Lets another module add what distinguishes users with the same name, once the page has loaded it.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

/** Who runs the current community. */
export interface PlaceStaff {
  readonly owner: string | undefined;
  readonly isStaff: (pubkey: string) => boolean;
}

/**
 * Returns the name, extended if other users have the same one. `nicknames` are those used in the current community. The
 * name of its owner isn't extended, nor that of the only member of staff.
 */
export type DisambiguateName = (
  pubkey: string,
  name: string,
  nicknames?: ReadonlyMap<string, string>,
  staff?: PlaceStaff,
) => string;

const ID_DIGITS = 4;

/** Distinguishes users without a name. */
export const anonymousId = (pubkey: string): string => `#${pubkey.slice(-ID_DIGITS)}`;

let disambiguate: DisambiguateName | undefined;
const changes = new Listeners();

export const distinctName: DisambiguateName = (pubkey, name, ...place) =>
  disambiguate?.(pubkey, name, ...place) ?? name;

/** Separates a name from the end of the public key that `distinctName` has added. */
export function splitId(pubkey: string, text: string): readonly [name: string, id: string | undefined] {
  const id = /#[0-9a-f]{4,64}$/.exec(text)?.[0];
  return id && pubkey.endsWith(id.slice(1)) ? [text.slice(0, -id.length), id] : [text, undefined];
}

/** Notifies when names become ambiguous, or unambiguous again. */
export const subscribeNamesakes = (listener: () => void): Release => changes.subscribe(listener);

export const noteNamesakes = (): void => changes.notify();

export function setNameDisambiguator(next: DisambiguateName): Release {
  disambiguate = next;
  changes.notify();
  return () => {
    if (disambiguate === next) disambiguate = undefined;
    changes.notify();
  };
}
