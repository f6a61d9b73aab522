import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useRested } from '#src/core/sync/return-visit.ts';
import type { Dm17Context } from '../types.ts';
import { walkDmHistory } from './history-topic.ts';
import { mayDecryptQuietly } from './take-letters.ts';
import { useDm17Context } from './use-dm17-context.ts';
import { hasOlderWraps } from './walk-history.ts';

/** Whether relays may hold older messages than this device has. */
const dmHistoryKey = (pubkey = '', relays: readonly string[] = []) =>
  ['dm17', 'history-incomplete', pubkey, relays.join(',')] as const;

const STALE_MS = 15_000;
const REFRESH_MS = 30_000;

/** The context when its history can be read without asking anybody. */
function useQuietContext(context: Dm17Context | undefined): Dm17Context | undefined {
  useDecryptConsent(); // Draws again when the person has decided.
  return context && context.relays.length > 0 && mayDecryptQuietly(context) ? context : undefined;
}

export function useDm17HistoryTopic(context: Dm17Context | undefined): void {
  const walked = useQuietContext(context);
  const isRested = useRested();
  useEffect(() => (walked && isRested ? walkDmHistory(walked) : undefined), [walked, isRested]);
}

/** Whether messages may be missing that are older than those on this device; for a search that finds nothing. */
export function useDm17HistoryIncomplete(enabled = true): boolean {
  const context = useQuietContext(useDm17Context());
  const isAsked = enabled && context !== undefined;
  const { data = false } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmHistoryKey(context?.self, context?.relays),
    queryFn: isAsked ? () => hasOlderWraps(context) : skipToken,
    staleTime: STALE_MS,
    refetchInterval: REFRESH_MS,
  });
  return isAsked && data;
}
