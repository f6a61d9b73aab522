import type { ReactNode } from 'react';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import './thread-panel-column.css';

export interface ThreadPanelColumnProps {
  readonly open: boolean;
  /** Takes the place of the conversation. */
  readonly expanded: boolean;
  readonly children: ReactNode;
}

/**
 * Where a thread stands: beside the conversation, or over it where there is no room for both. The row around them is its
 * frame: it has to be positioned and to cut off what reaches beyond it.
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
