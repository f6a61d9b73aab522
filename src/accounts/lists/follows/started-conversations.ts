import { createContext } from 'react';

export interface ConversationMark {
  /** The other participants, joined by commas. */
  readonly key: string;
  /** This account began the conversation. */
  readonly mine: boolean;
}

export interface StartedConversations {
  readonly entries: readonly ConversationMark[];
  /** They have been read from the device. */
  readonly ready: boolean;
}

/** The account's private conversations. Direct messages, which stand above this folder, fill it. */
export const StartedConversationsContext = createContext<StartedConversations>({ entries: [], ready: true });
