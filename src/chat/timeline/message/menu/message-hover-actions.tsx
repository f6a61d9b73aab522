'use no memo';

import type { ReactNode } from 'react';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { QuickReactionButtons } from '../reactions/quick-reaction-buttons.tsx';
import type { MessageAction } from '../types.ts';
import { MessageOverflowMenu } from './message-overflow-menu.tsx';

export interface MessageHoverActionsProps {
  readonly reactions?: MessageReactions | undefined;
  /** The actions in the menu at the end of the bar. */
  readonly overflowActions: readonly MessageAction[];
  /** Buttons between the reactions and the menu. */
  readonly children?: ReactNode;
}

/** The content of the action bar that appears while the pointer is over a message. */
export function MessageHoverActions({ reactions, overflowActions, children }: MessageHoverActionsProps) {
  return (
    <>
      {reactions && <QuickReactionButtons tallies={reactions.tallies} onReact={(choice) => reactions.react(choice)} />}
      {children}
      <MessageOverflowMenu actions={overflowActions} />
    </>
  );
}
