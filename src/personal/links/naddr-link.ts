// Links to shared addressable events, such as themes and emoji packs.
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { safeNaddrEncode } from '#src/core/nostr/nip19.ts';

/** More relays would only make the link longer. */
const MAX_RELAYS = 3;

/**
 * The address of an event, which stays the same for all editions (NIP-19). Undefined if the event isn't addressable.
 */
export function eventNaddr(
  { kind, pubkey, tags }: Pick<Rumor, 'kind' | 'pubkey' | 'tags'>,
  relays: readonly RelayUrl[],
): string | undefined {
  if (kind < 30_000 || kind >= 40_000) return undefined;
  const identifier = tags.find(([name]) => name === 'd')?.[1] ?? '';
  return safeNaddrEncode({ kind, pubkey, identifier, relays: relays.slice(0, MAX_RELAYS) });
}

export const naddrShareUrl = (naddr: string): string => `${shareWebOrigin()}/${naddr}`;
