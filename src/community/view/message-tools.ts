// What the page adds to messages, in whichever pane they stand: entries of their menus, and the choice of several. Its
// code comes with the rest of the page.
import { createContext, useContext } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { MessageSelection } from '#src/chat/timeline/list/selection/message-selection.ts';
import type { MessageAction } from '#src/chat/timeline/message/types.ts';

/** By id, in the order in which they were chosen. */
export type ChosenMessages = ReadonlyMap<string, TimelineMessage>;

export interface MessageTools {
  readonly actionsFor: (message: TimelineMessage) => readonly MessageAction[];
  readonly selection: MessageSelection;
  /** Nothing while none are being chosen. */
  readonly chosen?: ChosenMessages | undefined;
  /** Begins with these, or ends the choice. */
  readonly choose?: (chosen: ChosenMessages | undefined) => void;
}

export const NO_MESSAGE_TOOLS: MessageTools = {
  actionsFor: () => [],
  selection: { active: false, selected: new Set(), label: '' },
};

export const MessageToolsContext = createContext(NO_MESSAGE_TOOLS);

export const useMessageTools = (): MessageTools => useContext(MessageToolsContext);
