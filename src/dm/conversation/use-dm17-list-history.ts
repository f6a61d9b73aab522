import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useDm17Context } from '../inbox/use-dm17-context.ts';
import { dm17HistoryWalk } from '../inbox/walk-history.ts';
import { loadDmRows } from '../store/conversation-list.ts';
import type { Dm17Context, Dm17ListHistory, DmConversationKey } from '../types.ts';
import { DM_LISTS_KEY } from './use-dm17-conversations.ts';
import { useHistoryEnd } from './use-history-end.ts';

/** For the end of the conversation list: loads older conversations from the relays. */
export function useDm17ListHistory(): Dm17ListHistory {
  const context = useDm17Context();
  const queryClient = useQueryClient();
  const running = useRef<Promise<readonly DmConversationKey[]>>(undefined);
  const [isLoading, setIsLoading] = useState(false);
  const { isAtEnd, noteEnd } = useHistoryEnd<Pubkey>();
  const load = async (from: Dm17Context): Promise<readonly DmConversationKey[]> => {
    setIsLoading(true);
    try {
      const known = new Set((await loadDmRows(from.self)).map(({ key }) => key));
      const { hasMore } = await dm17HistoryWalk(from, { interactive: true });
      if (!hasMore) noteEnd(from.self);
      await queryClient.invalidateQueries({ queryKey: DM_LISTS_KEY });
      return (await loadDmRows(from.self)).flatMap(({ key }) => (known.has(key) ? [] : [key]));
    } catch {
      return []; // Scrolling on tries again.
    } finally {
      running.current = undefined;
      setIsLoading(false);
    }
  };
  return {
    loadOlder: async () => (context ? (running.current ??= load(context)) : []),
    hasMore: context !== undefined && !isAtEnd(context.self),
    isLoading,
  };
}
