import { createContext } from 'react';

export interface ConversationMark {
  /** The other participants, joined by commas. */
  readonly key: string;
  /** This account began the conversation. */
  readonly mine: boolean;
}

export interface StartedConversations {
  readonly entries: readonly ConversationMark[];
  /** The members of the account's communities. */
  readonly fellows: ReadonlySet<string>;
  /** All of them have been read from the device. */
  readonly ready: boolean;
}

/** With whom the account talks. Direct messages, which stand above this folder, fill it. */
export const StartedConversationsContext = createContext<StartedConversations>({
  entries: [],
  fellows: new Set(),
  ready: true,
});
