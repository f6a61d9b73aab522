import {
  VELK_DIFF_KIND,
  VELK_HUDDLE_STARTED_KIND,
  VELK_SYSTEM_EVENT_KIND,
  VELK_WORKFLOW_KIND,
} from '#src/core/nostr/velk-kinds.ts';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { isWorkflowEventKind } from './row-kinds.ts';
import { VelkGitRow } from './velk-git-row.tsx';
import { VelkHuddleRow } from './velk-huddle-row.tsx';
import { VelkSystemRow } from './velk-system-row.tsx';
import { VelkWorkflowEventRow, VelkWorkflowRow } from './velk-workflow-row.tsx';

/** Converts an event of a workspace channel that isn't a message to an entry of the message list. */
export const drawnRowOf = rememberPerRow((event: TimelineMessage): DrawnEntry => {
  const Row = rowFor(event.kind);
  return { id: event.id, createdAt: event.created_at, author: event.pubkey, draw: () => <Row event={event} /> };
});

function rowFor(kind: number) {
  if (isWorkflowEventKind(kind)) return VelkWorkflowEventRow;
  return ROWS[kind] ?? VelkSystemRow;
}

const ROWS: Readonly<Record<number, typeof VelkSystemRow>> = {
  [VELK_SYSTEM_EVENT_KIND]: VelkSystemRow,
  [VELK_DIFF_KIND]: VelkGitRow,
  [VELK_HUDDLE_STARTED_KIND]: VelkHuddleRow,
  [VELK_WORKFLOW_KIND]: VelkWorkflowRow,
};
