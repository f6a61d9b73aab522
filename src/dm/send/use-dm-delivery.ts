import { useMemo } from 'react';
import { usePeerDmRelayLookup } from '#src/accounts/lists/dm-relays/use-peer-dm-relays.ts';
import type { Dm17Context } from '../types.ts';
import type { DmDelivery } from './types.ts';

/** What is needed to send the signed-in account's messages. Returns the same object until something in it changes. */
export function useDmDelivery(context: Dm17Context | undefined): DmDelivery | undefined {
  const inboxRelaysOf = usePeerDmRelayLookup();
  return useMemo(() => {
    if (!context) return undefined;
    const { method, nostr: pool, relays: ownRelays, self, signer } = context;
    return { pool, signer, self, method, ownRelays, inboxRelaysOf };
  }, [context, inboxRelaysOf]);
}
