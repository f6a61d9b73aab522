'use no memo';

import type { ReactNode } from 'react';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { QuickReactionButtons } from '../reactions/quick-reaction-buttons.tsx';
import type { MessageAction } from '../types.ts';
import { MessageOverflowMenu } from './message-overflow-menu.tsx';

export interface MessageHoverActionsProps {
  readonly reactions?: MessageReactions | undefined;
  readonly reactionQuickSlots?: number;
  /** What stands in the menu at the end. */
  readonly overflowActions: readonly MessageAction[];
  /** The buttons between the reactions and the menu. */
  readonly children?: ReactNode;
}

/** The inside of the bar that shows while the pointer is over a message. */
export function MessageHoverActions({
  reactions,
  reactionQuickSlots,
  overflowActions,
  children,
}: MessageHoverActionsProps) {
  return (
    <>
      {reactions && (
        <QuickReactionButtons
          tallies={reactions.tallies}
          quickSlots={reactionQuickSlots}
          onReact={(choice) => reactions.react(choice)}
        />
      )}
      {children}
      <MessageOverflowMenu actions={overflowActions} />
    </>
  );
}
