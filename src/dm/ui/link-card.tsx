import { skipToken, useQuery } from '@tanstack/react-query';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { type LinkedPlaceProps, RouteCard } from '#src/community/page/cards/route-card.tsx';
import { dm17RumorOf } from '../protocol/rumor.ts';
import { findDm17Message } from '../store/conversation-rows.ts';
import { StrangersMedia } from './people/strangers-media.tsx';

const linkedMessageKey = (pubkey = '', id = '') => ['dm17', 'linked-message', pubkey, id] as const;

/** Messages can be edited or deleted at any time. */
const STALE_MS = 30_000;

/** The card of a link to a page of the app. Private messages are only shown to their participants. */
export function LinkCard(props: Omit<LinkedPlaceProps, 'privateMessage'>) {
  const { route } = props;
  const self = useCurrentUser().user?.pubkey;
  const id = route.kind === 'dm' ? route.messageId : undefined;
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: linkedMessageKey(self, id),
    queryFn: self && id ? async ({ signal }) => (await findDm17Message(self, id, { signal })) ?? null : skipToken,
    staleTime: STALE_MS,
  });
  const { isChosen } = useKnownPeers();
  const card = <RouteCard {...props} privateMessage={data && dm17RumorOf(data)} />;
  const isStranger = data && data.author !== self && !isChosen(data.author, false);
  return isStranger ? <StrangersMedia isStranger>{card}</StrangersMedia> : card;
}
