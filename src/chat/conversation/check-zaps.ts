import { useContext, useEffect, useEffectEvent } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { startLate } from '#src/core/start-late.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { claimName, type OnchainClaim } from '#src/wallet/zaps/onchain-proofs.ts';

const loadWatching = lazyModule('elsewhere', async () => ({
  ...(await import('#src/wallet/bitcoin/watch-claims.ts')),
  ...(await import('#src/accounts/lists/payments/payment-targets.ts')),
}));

/**
 * Verifies on-chain zaps with the user's block explorers. An explorer thereby learns the user's address, so zaps from
 * people whose media is held back aren't checked.
 */
export function CheckZaps({ claims }: { readonly claims: readonly OnchainClaim[] }): null {
  const hold = useContext(MediaHoldContext);
  const { mutedPubkeys } = useContext(MuteListContext);
  const viewer = useContext(CurrentUserContext).user?.pubkey;
  const apis = useEsploraApis();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const asked = claims.filter(
    ({ payer }) => payer === viewer || (!mutedPubkeys.has(payer) && hold?.media(payer) !== true),
  );
  const names = asked.map(claimName).join();
  const watch = useEffectEvent(() =>
    startLate(
      loadWatching.ahead().then(
        ({ fetchPaymentTargets, watchClaims }) =>
          () =>
            watchClaims(asked, {
              apis,
              fetchTargets: (pubkey, signal) => fetchPaymentTargets(nostr, eventStore, pubkey, signal),
            }),
      ),
    ),
  );
  useEffect(() => (names ? watch() : undefined), [names]);
  return null;
}
