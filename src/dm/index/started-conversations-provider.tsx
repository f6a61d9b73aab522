import type { ReactNode } from 'react';
import { StartedConversationsContext } from '#src/accounts/lists/follows/started-conversations.ts';
import { useFellowMembers } from '../side/use-fellow-members.ts';
import { useDmIndexEntries, useDmIndexWarmed } from './merged-index.ts';

/** Provides the people with whom the account has conversations, so that they aren't treated as strangers. */
export function StartedConversationsProvider({ children }: { readonly children: ReactNode }) {
  const entries = useDmIndexEntries();
  const isWarmed = useDmIndexWarmed();
  const { fellows, isLoading } = useFellowMembers();
  return (
    <StartedConversationsContext value={{ entries, fellows, ready: isWarmed && !isLoading }}>
      {children}
    </StartedConversationsContext>
  );
}
