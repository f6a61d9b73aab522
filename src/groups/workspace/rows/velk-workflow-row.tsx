import { ChevronRight, Workflow } from 'lucide-react';
import { useState } from 'react';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { CodeBlock } from '#src/chat/render/content/code/code-block.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { AuthoredRowFrame, NamedPerson, RowAge, SystemRowFrame } from './row-frame.tsx';
import { shorten } from './system-event.ts';
import { workflowEventLabel, workflowNameOf } from './workflow.ts';

const MESSAGES = messageDescriptorMap({
  fallbackName: { id: 'velkRows.workflow.fallbackName', defaultMessage: 'Workflow' },
  by: { id: 'velkRows.workflow.by', defaultMessage: 'by {name}' },
});
/** Far more than anyone writes by hand. */
const MAX_SOURCE_CHARS = 50_000;
const MAX_EVENT_CHARS = 160;

interface RowProps {
  readonly event: TimelineMessage;
}

/** An automated workflow of the server. Its source can be expanded. */
export function VelkWorkflowRow({ event }: RowProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const { content, created_at: createdAt, pubkey } = event;
  return (
    <AuthoredRowFrame
      icon={<Workflow />}
      title={
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="group flex min-h-9 w-fit max-w-full items-center gap-2 text-start touch:min-h-11"
        >
          <span className="truncate font-semibold underline-offset-3 group-hover:underline">
            {workflowNameOf(event) ?? formatMessage(MESSAGES.fallbackName)}
          </span>
          <span className="max-w-1/2 flex-none truncate text-sm text-muted-foreground">
            <AppMessage {...MESSAGES.by} values={{ name: <NamedPerson pubkey={pubkey} /> }} />
          </span>
          <RowAge since={createdAt} />
          <ChevronRight
            aria-hidden
            className={cn(
              'size-3.5 flex-none stroke-2 text-muted-foreground transition-transform',
              isOpen && 'rotate-90',
            )}
          />
        </button>
      }
    >
      {isOpen && <CodeBlock code={content.slice(0, MAX_SOURCE_CHARS)} />}
    </AuthoredRowFrame>
  );
}

/** Something that has happened in a workflow. */
export function VelkWorkflowEventRow({ event }: RowProps) {
  const { formatMessage } = useAppIntl();
  const text = shorten(event.content, MAX_EVENT_CHARS);
  return (
    <SystemRowFrame createdAt={event.created_at} icon={<Workflow />}>
      <span className="font-medium text-foreground">{formatMessage(workflowEventLabel(event.kind))}</span>
      {text && `: ${text}`}
    </SystemRowFrame>
  );
}
