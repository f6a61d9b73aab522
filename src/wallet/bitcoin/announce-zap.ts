import { evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { ONCHAIN_ZAP_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import type { PaidMessage } from '../payments/payment-notes.ts';
import type { OnchainProof, SendProof } from '../payments/settle-payment.ts';

/** Publishes on-chain zaps, in conversations that don't keep their zaps private. */
export function useAnnounceZap(): SendProof {
  const { mutateAsync } = useNostrPublish();
  return async (message, payment) => {
    if ('txid' in payment) await evenIfQueued(mutateAsync(onchainZap(message, payment)));
  };
}

function onchainZap({ id, kind, pubkey, tags }: PaidMessage, { amountSats, comment, txid }: OnchainProof) {
  const isAddressable = kind >= 30_000 && kind < 40_000;
  return {
    kind: ONCHAIN_ZAP_KIND,
    content: comment,
    tags: [
      ['i', `bitcoin:tx:${txid}`],
      ['p', pubkey],
      ['amount', String(amountSats)],
      ...(isAddressable ? [['a', `${kind}:${pubkey}:${tagValue(tags, 'd') ?? ''}`]] : []),
      ['e', id],
      ['alt', `Bitcoin zap: ${amountSats.toLocaleString()} sats`],
    ],
  };
}
