import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { fetchPaymentTargets, lightningTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { resolveLnurlPay } from '#src/wallet/lightning/lnurl.ts';
import { sourceOfTarget } from '#src/wallet/zaps/zap-message.ts';
import { zapServiceKey } from './message-keys.ts';

const FRESH_MS = 3_600_000;

/**
 * By user, the key with which their payment service signs receipts. The request tells that service who reads here, so
 * it isn't sent for users whose media doesn't load automatically.
 */
export function useZapServices(people: readonly string[]): ReadonlyMap<string, string> {
  const queryClient = useQueryClient();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const hold = useContext(MediaHoldContext);
  const { mutedPubkeys } = useMuteList();
  const asked = [...new Set(people)].filter((pubkey) => !mutedPubkeys.has(pubkey) && hold?.media(pubkey) !== true);
  const answers = useQueries({
    queries: asked.map((pubkey) => ({
      queryKey: zapServiceKey(pubkey),
      queryFn: async ({ signal }: { readonly signal: AbortSignal }) => {
        const profileOf = async () => {
          const known = await queryClient.ensureQueryData(authorQueryOptions(queryClient, eventStore, pubkey));
          if (known.metadata) return known.metadata;
          const [profile] = await nostr.query([{ kinds: [0], authors: [pubkey], limit: 1 }], { signal });
          return profile && parseAuthorEvent(profile).metadata;
        };
        const [targets, profile = {}] = await Promise.all([
          fetchPaymentTargets(nostr, eventStore, pubkey, signal),
          profileOf(),
        ]);
        const own = lightningTarget(targets);
        const source = own ? sourceOfTarget(own.authority) : profile;
        const [, host] = source.lud16?.split('@') ?? [];
        if (host && hold?.host(pubkey, `https://${host}`, true)) return null;
        return (await resolveLnurlPay(source)).receiptPubkey ?? null;
      },
      staleTime: FRESH_MS,
    })),
  });
  return new Map(
    asked.flatMap((pubkey, index) => {
      const key = answers[index]?.data;
      return key ? [[pubkey, key] as const] : [];
    }),
  );
}
