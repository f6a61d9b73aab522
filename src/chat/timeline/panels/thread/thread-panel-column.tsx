'use no memo';

import type { ReactNode } from 'react';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import './thread-panel-column.css';

export interface ThreadPanelColumnProps {
  readonly open: boolean;
  /** The thread replaces the conversation. */
  readonly expanded: boolean;
  readonly children: ReactNode;
}

/**
 * The column of a thread: beside the conversation, or over it if there is no room for both. The surrounding row must be
 * positioned and hide its overflow.
 */
export function ThreadPanelColumn({ open, expanded, children }: ThreadPanelColumnProps) {
  return (
    <div
      inert={!open}
      data-open={open}
      className={cn('thread-column', open && expanded && 'thread:grow thread:border-s-0')}
    >
      {open && !expanded && <PaneResizeHandle pane="thread" />}
      {children}
    </div>
  );
}
