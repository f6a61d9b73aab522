import { createContext } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { MessageAction } from '../types.ts';

/** A page's own actions for a message. They come first in every menu. */
export const MessageExtraActionsContext = createContext<(message: TimelineMessage) => readonly MessageAction[]>(
  () => [],
);
