import { Reply } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseSentFromThread } from '#src/chat/timeline/fold/thread-tags.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { shorten } from './rows/system-event.ts';
import { useOpenThread } from './use-open-thread.ts';

const MESSAGES = messageDescriptorMap({
  withExcerpt: { id: 'velkChat.sentFromThreadExcerpt', defaultMessage: 'Sent from thread:' },
  plain: { id: 'velkChat.sentFromThread', defaultMessage: 'Sent from thread' },
});
const MAX_EXCERPT_CHARS = 200;

/** The heading of a message that was written in a thread and is also shown in the channel. */
export const sentFromThread = rememberPerRow(({ tags }: TimelineMessage) => {
  const source = parseSentFromThread(tags);
  return source && <SentFromThread {...source} />;
});

function SentFromThread({ excerpt, rootId }: { readonly rootId: string; readonly excerpt?: string }) {
  const { formatMessage } = useAppIntl();
  const openThread = useOpenThread();
  return (
    <button
      type="button"
      onClick={() => openThread(rootId.toLowerCase())}
      className="flex max-w-full items-center gap-1.5 text-start text-sm text-muted-foreground hover:text-foreground touch:min-h-8"
    >
      <Reply aria-hidden className="size-3.5 flex-none stroke-2" />
      <span className="flex-none">{formatMessage(excerpt ? MESSAGES.withExcerpt : MESSAGES.plain)}</span>
      {excerpt && <bdi className="truncate">{shorten(excerpt, MAX_EXCERPT_CHARS)}</bdi>}
    </button>
  );
}
