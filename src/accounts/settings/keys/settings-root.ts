// The settings root as stored on the account's relays: encrypted by the account to itself, and always of the same
// length.
import { APP_ID } from '#src/core/config/build-config.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';

/** Data that apps store for themselves (NIP-78). */
export const APP_DATA_KIND = 30_078;
const PAYLOAD_BYTES = 512;

export const settingsRootFilter = (pubkey: string): NostrFilter => ({
  kinds: [APP_DATA_KIND],
  authors: [pubkey],
  '#d': [APP_ID],
});

export const settingsRootTags = (): string[][] => [['d', APP_ID]];

/** Newest first. */
export const settingsRootEvents = <Event extends Rumor>(events: readonly Event[], pubkey: string): Event[] =>
  events.filter((event) => event.pubkey === pubkey && isSettingsRoot(event)).toSorted(newerFirst);

/** Only for the account's own events. */
export const isSettingsRoot = (event: Pick<Rumor, 'kind' | 'tags'>): boolean =>
  event.kind === APP_DATA_KIND && dTagOf(event) === APP_ID;

export const dTagOf = ({ tags }: Pick<Rumor, 'tags'>): string | undefined => tags.find(([name]) => name === 'd')?.[1];

/** `root` is 64 hex characters. */
export function writeSettingsRoot(root: string): string {
  const withPad = (pad: string) => JSON.stringify({ v: 1, root, pad });
  return withPad(' '.repeat(PAYLOAD_BYTES - withPad('').length));
}

export function parseSettingsRoot(text: string): string | undefined {
  const { v, root } = parseJsonObject(text) ?? {};
  return v === 1 && isHex64(root) ? root : undefined;
}
