import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { shorten } from './system-event.ts';

const MESSAGES = messageDescriptorMap({
  triggered: { id: 'velkRows.workflow.triggered', defaultMessage: 'Workflow triggered' },
  stepStarted: { id: 'velkRows.workflow.stepStarted', defaultMessage: 'Step started' },
  stepCompleted: { id: 'velkRows.workflow.stepCompleted', defaultMessage: 'Step completed' },
  stepFailed: { id: 'velkRows.workflow.stepFailed', defaultMessage: 'Step failed' },
  completed: { id: 'velkRows.workflow.completed', defaultMessage: 'Workflow completed' },
  failed: { id: 'velkRows.workflow.failed', defaultMessage: 'Workflow failed' },
  cancelled: { id: 'velkRows.workflow.cancelled', defaultMessage: 'Workflow cancelled' },
  approvalRequested: { id: 'velkRows.workflow.approvalRequested', defaultMessage: 'Approval requested' },
  approvalGranted: { id: 'velkRows.workflow.approvalGranted', defaultMessage: 'Approval granted' },
  approvalDenied: { id: 'velkRows.workflow.approvalDenied', defaultMessage: 'Approval denied' },
  trigger: { id: 'velkRows.workflow.trigger', defaultMessage: 'Workflow trigger' },
  event: { id: 'velkRows.workflow.event', defaultMessage: 'Workflow event' },
});
const LABELS: Readonly<Record<number, MessageDescriptor>> = {
  46001: MESSAGES.triggered,
  46002: MESSAGES.stepStarted,
  46003: MESSAGES.stepCompleted,
  46004: MESSAGES.stepFailed,
  46005: MESSAGES.completed,
  46006: MESSAGES.failed,
  46007: MESSAGES.cancelled,
  46010: MESSAGES.approvalRequested,
  46011: MESSAGES.approvalGranted,
  46012: MESSAGES.approvalDenied,
  46020: MESSAGES.trigger,
};
const MAX_NAME_CHARS = 200;

export const workflowEventLabel = (kind: number): MessageDescriptor => LABELS[kind] ?? MESSAGES.event;

/** The name in the workflow's source, or its identifier on the server. */
export function workflowNameOf({ content, tags }: TimelineMessage): string | undefined {
  const written = /^name:[^\S\n]*(.*)$/m.exec(content)?.[1]?.trimEnd();
  const name = written?.replace(/^["']/, '').replace(/["']$/, '') || tagValue(tags, 'd');
  return (name && shorten(name, MAX_NAME_CHARS)) || undefined;
}
