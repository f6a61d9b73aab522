// Provides additional actions for messages in all panes: menu items and selecting several messages. The code is loaded
// after the conversation.
import { createContext, useContext } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { MessageSelection } from '#src/chat/timeline/list/selection/message-selection.ts';
import type { MessageAction } from '#src/chat/timeline/message/types.ts';

/** By id, in the order of selection. */
export type ChosenMessages = ReadonlyMap<string, TimelineMessage>;

export interface MessageTools {
  readonly actionsFor: (message: TimelineMessage) => readonly MessageAction[];
  readonly selection: MessageSelection;
  /** `undefined` unless messages are being selected. */
  readonly chosen?: ChosenMessages | undefined;
  /** Starts selecting with these messages, or ends it. */
  readonly choose?: (chosen: ChosenMessages | undefined) => void;
}

export const NO_MESSAGE_TOOLS: MessageTools = {
  actionsFor: () => [],
  selection: { active: false, selected: new Set(), label: '' },
};

export const MessageToolsContext = createContext(NO_MESSAGE_TOOLS);

export const useMessageTools = (): MessageTools => useContext(MessageToolsContext);
