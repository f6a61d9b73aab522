import type { Rumor } from '#src/core/contracts/events.ts';
import { safeNaddrEncode, safeNeventEncode } from '#src/core/nostr/nip19.ts';
import { tagValue } from '#src/core/nostr/tags.ts';

/**
 * The NIP-21 URI by which other apps find the event. Addressable events are identified by their address, because they
 * can have several editions.
 */
export function eventCopyUri({ id, kind, pubkey, tags }: Rumor): string | undefined {
  const isAddressable = kind >= 30_000 && kind < 40_000;
  const code = isAddressable
    ? safeNaddrEncode({ kind, pubkey, identifier: tagValue(tags, 'd') ?? '' })
    : safeNeventEncode({ id, author: pubkey });
  return code && `nostr:${code}`;
}
