import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { groupBy } from '#src/core/group-by.ts';
import { ONCHAIN_ZAP_KIND, ZAP_RECEIPT_KIND } from '#src/core/nostr/kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { StableResults } from '#src/core/stable-results.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { claimName, type OnchainClaim, useOnchainProofs } from '#src/wallet/zaps/onchain-proofs.ts';
import { onchainZapTxid } from '#src/wallet/zaps/payment-proofs.ts';
import { tallyLightningZaps, tallyOnchainZaps } from '#src/wallet/zaps/tally-public-zaps.ts';
import { tallyZaps } from '#src/wallet/zaps/tally-zaps.ts';
import type { Zap } from '#src/wallet/zaps/types.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { MessageZaps, TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { zapsKey } from './message-keys.ts';
import { isNew, LOOK_BACK_SECS } from './new-messages.ts';
import { addEvents } from './room-events.ts';
import { useSharedState } from './use-shared-state.ts';
import { useThrottledValue } from './use-throttled-value.ts';
import { useZapServices } from './use-zap-services.ts';

const NONE: readonly TimelineMessage[] = [];
const ZAP_KINDS = [ZAP_RECEIPT_KIND, ONCHAIN_ZAP_KIND];
const ZAPS_OF_EACH = 10;
const TIMEOUT_MS = 8_000;
/** New zaps are followed for this many of the newest messages. */
const MAX_WATCHED = 100;
/** Each change of the watched messages sends new requests to all relays. */
const REFRESH_MS = 20_000;

type GroupZaps = Required<Pick<TimelineTransport, 'onchainClaims' | 'zapsFor'>>;

interface ZapSource {
  readonly zaps: readonly Zap[];
  readonly viewer: string | undefined;
}

/** The zaps of public messages. Receipts can be on any of the account's relays. */
export function useScopeZaps(scopeKey: string, messages: readonly TimelineMessage[]): GroupZaps {
  const queryClient = useQueryClient();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const viewer = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const isOn = useSetting('zapsEnabled');
  const proofs = useOnchainProofs();
  const queryKey = zapsKey(scopeKey);
  const { value: events } = useSharedState(queryKey, NONE);
  const [asked] = useState(() => new Set<string>());
  const take = (found: readonly TimelineMessage[]) => void addEvents(queryClient, queryKey, found);

  const ids = isOn ? messages.map(({ id }) => id) : [];
  const idList = ids.join();
  const ask = useEffectEvent(() => {
    const unasked = isOn ? messages.filter(({ id }) => !asked.has(`${scopeKey} ${id}`)) : [];
    for (const { id } of unasked) asked.add(`${scopeKey} ${id}`);
    const fresh = unasked.filter((message) => !isNew(message)).map(({ id }) => id);
    if (fresh.length === 0) return;
    const filters = [{ kinds: ZAP_KINDS, '#e': fresh, limit: ZAPS_OF_EACH * fresh.length }];
    // Messages are also shown without their zaps, so errors are ignored.
    eventStore.then((store) => store.query(filters)).then(take, () => {});
    nostr.query(filters, { signal: AbortSignal.timeout(TIMEOUT_MS) }).then(take, () => {});
  });
  useEffect(() => ask(), [scopeKey, idList]);

  const watched = useThrottledValue(ids.slice(-MAX_WATCHED).join(), REFRESH_MS);
  const watch = useEffectEvent(() => watchZaps(nostr, watched.split(','), take));
  useEffect(() => (watched ? watch() : undefined), [watched]);

  const byTarget = groupBy(
    // Paying doesn't let muted users be seen again.
    events.filter(({ pubkey }) => !mutedPubkeys.has(pubkey)),
    ({ tags }) => tagValue(tags, 'e'),
  );
  const authors = new Map(messages.map(({ id, pubkey }) => [id, pubkey]));
  const isPaidOpenly = ({ id }: TimelineMessage) => byTarget.get(id)?.some(({ kind }) => kind === ZAP_RECEIPT_KIND);
  const services = useZapServices(messages.filter(isPaidOpenly).map(({ pubkey }) => pubkey));
  const claimOf = (zap: TimelineMessage): OnchainClaim | undefined => {
    const txid = onchainZapTxid(zap);
    const recipient = authors.get(tagValue(zap.tags, 'e') ?? '');
    return txid && recipient && recipient !== zap.pubkey ? { txid, payer: zap.pubkey, recipient } : undefined;
  };
  const zapsOf = (id: string): readonly Zap[] => {
    const targetZaps = byTarget.get(id) ?? NONE;
    const pubkey = authors.get(id);
    const receiptPubkey = services.get(pubkey ?? '');
    const paidSats = (zap: Parameters<typeof onchainZapTxid>[0]) => {
      const claim = claimOf(zap as TimelineMessage);
      return claim && proofs.get(claimName(claim));
    };
    return [
      ...tallyLightningZaps(targetZaps, { id, pubkey, receiptPubkey }).zaps.filter(
        (zap) => !mutedPubkeys.has(zap.pubkey),
      ),
      ...tallyOnchainZaps(targetZaps, id, paidSats).zaps,
    ];
  };
  const [known] = useState(
    () => new StableResults<ZapSource, MessageZaps>((_, source) => ({ tally: tallyZaps(source.zaps, source.viewer) })),
  );
  return {
    zapsFor(id) {
      const zaps = byTarget.has(id) ? zapsOf(id) : [];
      return zaps.length > 0 ? known.get(id, { zaps, viewer }) : undefined;
    },
    onchainClaims: events.flatMap((zap) => claimOf(zap) ?? []),
  };
}

function watchZaps(
  nostr: RelayPool,
  ids: readonly string[],
  onZap: (zaps: readonly TimelineMessage[]) => void,
): Release {
  const end = new AbortController();
  const listen = async () => {
    const filter = { kinds: ZAP_KINDS, '#e': ids, since: nowSeconds() - LOOK_BACK_SECS };
    for await (const message of nostr.req([filter], { signal: end.signal, isLasting: true })) {
      if (message[0] === 'EVENT') onZap([message[2]]);
    }
  };
  listen().catch(() => {}); // Missed zaps are loaded when the conversation is opened again.
  return () => end.abort();
}
