import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { splitPeerKey } from '../conversation-key.ts';
import type { Dm17Context, Dm17Conversation, DmConversationKey } from '../types.ts';
import { type DmThread, isWholeThread, joinThreads, readOlderRows, readThread } from './thread.ts';
import { useHistoryEnd } from './use-history-end.ts';

/** The part of a conversation that has been read. */
export const dmThreadKey = (pubkey = '', conversation = '') => ['dm17', 'thread', pubkey, conversation] as const;

/** Loads older messages when the user scrolls up in a conversation. */
export function useOlderRows(
  context: Dm17Context | undefined,
  key: DmConversationKey | undefined,
  thread: DmThread | undefined,
): Pick<Dm17Conversation, 'loadOlder' | 'hasMore' | 'isLoadingOlder' | 'isCut'> {
  const queryClient = useQueryClient();
  const running = useRef<{ readonly key: DmConversationKey; readonly added: Promise<number> }>(undefined);
  const [loadingKey, setLoadingKey] = useState<DmConversationKey>();
  const { isAtEnd, noteEnd } = useHistoryEnd<DmConversationKey>();
  const load = async (from: Dm17Context, conversation: DmConversationKey): Promise<number> => {
    setLoadingKey(conversation);
    try {
      const peers = splitPeerKey(conversation);
      const isRead = thread !== undefined && isWholeThread(thread);
      const older = await readOlderRows(from, peers, isRead ? thread : await readThread(from.self, peers, undefined));
      queryClient.setQueryData<DmThread>(dmThreadKey(from.self, conversation), (current) =>
        current ? joinThreads(current, older.thread) : older.thread,
      );
      if (!older.hasMore) noteEnd(conversation);
      return older.added;
    } catch {
      return 0; // Scrolling on tries again.
    } finally {
      running.current = undefined;
      setLoadingKey(undefined);
    }
  };
  return {
    async loadOlder() {
      if (!context || !key) return 0;
      if (running.current?.key !== key) running.current = { key, added: load(context, key) };
      return running.current.added;
    },
    hasMore: context !== undefined && !isAtEnd(key),
    isLoadingOlder: loadingKey !== undefined && loadingKey === key,
    isCut: thread !== undefined && isWholeThread(thread) && thread.since > 0,
  };
}
