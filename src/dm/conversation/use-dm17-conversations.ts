import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { DM_SCOPE } from '#src/core/names/wire-scopes.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { expirationOf, isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { structuralShareBy } from '#src/chat/timeline/fold/share-rows.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { dm17FirstPageStored, scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { useDm17Context } from '../inbox/use-dm17-context.ts';
import { readInbox } from '../inbox/watch-inbox.ts';
import { loadDmRows } from '../store/conversation-list.ts';
import { mergeDm17ListRows } from '../store/merge-list-rows.ts';
import { subscribeOptimisticDmRows } from '../store/store-rows.ts';
import { isDmSynced } from '../store/synced-marks.ts';
import type { Dm17Context, Dm17ConversationRow, Dm17Conversations } from '../types.ts';
import { PacedReading } from './paced-reading.ts';
import { isBlockedConversation, withoutBlocked } from './without-blocked.ts';

export const DM_LISTS_KEY = ['dm17', 'conversations'] as const;
const dmListKey = (pubkey = '', muted: ReadonlySet<string>) => [...DM_LISTS_KEY, pubkey, [...muted].join()] as const;

type List = readonly Dm17ConversationRow[];

const STALE_MS = 15_000;
const NONE: List = [];
/** Many components show the list, and all cause its readings. */
const reading = new PacedReading();
const shareByKey = structuralShareBy(({ key }: Dm17ConversationRow) => key);

/**
 * The account's private conversations. `interactive`: the user is viewing them, and may be asked whether an external
 * signer should decrypt many messages.
 */
export function useDm17Conversations({ interactive = false } = {}): Dm17Conversations {
  const context = useDm17Context();
  const self = useCurrentUser().user?.pubkey;
  const queryClient = useQueryClient();
  const { mutedPubkeys: muted, ready: isReady } = useMuteList();
  const queryKey = dmListKey(self, muted);
  const { data = NONE, isLoading } = useQuery<List>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: self ? ({ signal }) => readConversations(self, context, { interactive, muted, signal }) : skipToken,
    staleTime: STALE_MS,
    structuralSharing: shareByKey,
    placeholderData: (before, last) => (last?.queryKey[2] === self ? before : undefined),
  });
  const scanned = useInboxScan(context, interactive);
  const readAgain = () => reading.request(() => void queryClient.invalidateQueries({ queryKey }));
  useWireScopes((scopes) => {
    if (scopes.has(DM_SCOPE)) readAgain();
  });
  useEffect(() => {
    if (!self) return undefined;
    return subscribeOptimisticDmRows(self, (rows) => {
      const shown = rows.filter(({ author }) => !muted.has(author));
      queryClient.setQueryData<List>(dmListKey(self, muted), (list) => list && mergeDm17ListRows(list, shown, self));
    });
  }, [muted, queryClient, self]);
  const [wokenSecs, setWokenSecs] = useState(0);
  const nextExpiry = data.reduce((next, { latest }) => {
    const expiry = expirationOf(latest.tags) ?? Infinity;
    return expiry > wokenSecs ? Math.min(next, expiry) : next;
  }, Infinity);
  // The conversation then shows the message before the expired one.
  useWakeAt(nextExpiry < Infinity ? nextExpiry * 1000 : undefined, () => {
    setWokenSecs(nowSeconds());
    readAgain();
  });
  // Until the user views the list, the signer isn't asked to decrypt.
  const isUnseen = interactive && context !== undefined && scanned !== context.self && !isDmSynced('nip17', self);
  return {
    // Someone who has just been blocked may still be in the list that was read before.
    conversations: isReady
      ? data
          .filter((row) => !muted.has(row.latest.author) && !isBlockedConversation(row, muted))
          .map((row) => (isExpired(row.latest.tags, wokenSecs) ? withoutText(row) : row))
      : NONE,
    isLoading: isLoading || !isReady || (isUnseen && data.length === 0),
  };
}

/** For a message that has expired, until the list is read again. */
const withoutText = (row: Dm17ConversationRow): Dm17ConversationRow => ({
  ...row,
  latest: { ...row.latest, content: '', tags: [] },
});

interface ListReading {
  readonly interactive: boolean;
  readonly muted: ReadonlySet<string>;
  readonly signal: AbortSignal;
}

/** On a device without stored messages, waits for the first ones, so that the user isn't told that there are none. */
async function readConversations(
  self: Pubkey,
  context: Dm17Context | undefined,
  { interactive, muted, signal }: ListReading,
): Promise<List> {
  const read = () =>
    reading.run(async () => withoutBlocked(self, await loadDmRows(self, { signal }), muted, { signal }));
  const rows = await read();
  if (rows.length > 0 || !context || isDmSynced('nip17', self)) return rows;
  void scanDm17Inbox(context, { interactive });
  await dm17FirstPageStored(self);
  return read();
}

/**
 * Scans the inbox, and again after the user has decided whether messages may be decrypted. Returns the account once its
 * first messages are stored, if there are any.
 */
export function useInboxScan(context: Dm17Context | undefined, interactive: boolean): Pubkey | undefined {
  const { consent } = useDecryptConsent();
  const [scanned, setScanned] = useState<{ readonly self: Pubkey; readonly interactive: boolean }>();
  useEffect(() => {
    if (!context) return undefined;
    let isCancelled = false;
    const { self } = context;
    void scanDm17Inbox(context, { interactive });
    void dm17FirstPageStored(self).then(() => !isCancelled && setScanned({ self, interactive }));
    return () => {
      isCancelled = true;
    };
  }, [context, interactive, consent]);
  useEffect(() => (interactive ? readInbox() : undefined), [interactive]);
  return scanned?.interactive === interactive ? scanned.self : undefined;
}
