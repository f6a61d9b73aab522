import { createContext } from 'react';

export interface ConversationMark {
  /** The other participants, joined by commas. */
  readonly key: string;
  /** Whether this account started the conversation. */
  readonly mine: boolean;
}

export interface StartedConversations {
  readonly entries: readonly ConversationMark[];
  /** The members of the account's communities. */
  readonly fellows: ReadonlySet<string>;
  /** Whether all of them have been loaded from the device. */
  readonly ready: boolean;
}

/** The account's conversations. The folder for direct messages, which is above this one, provides the value. */
export const StartedConversationsContext = createContext<StartedConversations>({
  entries: [],
  fellows: new Set(),
  ready: true,
});
