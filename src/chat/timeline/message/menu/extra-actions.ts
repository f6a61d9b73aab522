import { createContext } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { MessageAction } from '../types.ts';

/** Additional message actions of the page. They come first in every menu. */
export const MessageExtraActionsContext = createContext<(message: TimelineMessage) => readonly MessageAction[]>(
  () => [],
);
