// Whoever knows which people share a name says so here, once the page has time for it.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

/** The name as it can't be taken for that of somebody else. `nicknames` are those of the place. */
export type TellApart = (pubkey: string, name: string, nicknames?: ReadonlyMap<string, string>) => string;

const ID_DIGITS = 4;

/** Tells people without a name apart. */
export const anonymousId = (pubkey: string): string => `#${pubkey.slice(-ID_DIGITS)}`;

let tellApart: TellApart | undefined;
const changes = new Listeners();

export const distinctName: TellApart = (pubkey, name, nicknames) => tellApart?.(pubkey, name, nicknames) ?? name;

/** Calls when some names have to be told apart, or no longer. */
export const subscribeNamesakes = (listener: () => void): Release => changes.subscribe(listener);

export const noteNamesakes = (): void => changes.notify();

export function setTellApart(next: TellApart): Release {
  tellApart = next;
  changes.notify();
  return () => {
    if (tellApart === next) tellApart = undefined;
    changes.notify();
  };
}
