import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useRested } from '#src/core/sync/return-visit.ts';
import type { Dm17Context } from '../types.ts';
import { hasNoConversations, walkDmHistory } from './history-topic.ts';
import { mayDecryptQuietly } from './take-dms.ts';
import { useDm17Context } from './use-dm17-context.ts';
import { hasOlderWraps } from './walk-history.ts';

/** Whether relays may hold older messages than this device has. */
const dmHistoryKey = (pubkey = '', relays: readonly string[] = []) =>
  ['dm17', 'history-incomplete', pubkey, relays.join(',')] as const;

const noConversationsKey = (pubkey = '') => ['dm17', 'no-conversations', pubkey] as const;

const STALE_MS = 15_000;
const REFRESH_MS = 30_000;
/** Shorter while the user is told that messages are still arriving. */
const WAITING_REFRESH_MS = 5_000;

/** Returns the context if its history can be read without prompting the user. */
function useQuietContext(context: Dm17Context | undefined): Dm17Context | undefined {
  useDecryptConsent(); // Re-renders after the user's decision.
  return context && context.relays.length > 0 && mayDecryptQuietly(context) ? context : undefined;
}

export function useDm17HistoryTopic(context: Dm17Context | undefined): void {
  const walked = useQuietContext(context);
  const isRested = useRested();
  // An empty list shouldn't have to wait until the page is at rest.
  const { data: isAwaited = false } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: noConversationsKey(walked?.self),
    queryFn: walked && !isRested ? () => hasNoConversations(walked.self) : skipToken,
    staleTime: Infinity,
  });
  const mayWalk = isRested || isAwaited;
  useEffect(() => (walked && mayWalk ? walkDmHistory(walked) : undefined), [walked, mayWalk]);
}

/**
 * Whether older messages may be missing on this device, for lists that show few or none. Undefined until that is known.
 */
export function useDm17HistoryIncomplete(): boolean | undefined {
  const context = useQuietContext(useDm17Context());
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmHistoryKey(context?.self, context?.relays),
    queryFn: context ? () => hasOlderWraps(context) : skipToken,
    staleTime: STALE_MS,
    refetchInterval: ({ state }) => (state.data ? WAITING_REFRESH_MS : REFRESH_MS),
  });
  return context ? data : false;
}
