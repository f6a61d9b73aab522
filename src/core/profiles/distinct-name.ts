// Lets another module add what distinguishes users with the same name, once the page has loaded it.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

/** Returns the name, extended if other users have the same one. `nicknames` are those used in the current community. */
export type DisambiguateName = (pubkey: string, name: string, nicknames?: ReadonlyMap<string, string>) => string;

const ID_DIGITS = 4;

/** Distinguishes users without a name. */
export const anonymousId = (pubkey: string): string => `#${pubkey.slice(-ID_DIGITS)}`;

let disambiguate: DisambiguateName | undefined;
const changes = new Listeners();

export const distinctName: DisambiguateName = (pubkey, name, nicknames) =>
  disambiguate?.(pubkey, name, nicknames) ?? name;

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
