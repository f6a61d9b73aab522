import type { ContentEvent } from '#src/chat/render/text/types.ts';

export interface ChatContentProps {
  readonly event: ContentEvent;
  readonly className?: string;
  readonly highlight?: string | undefined;
  readonly contentOverride?: string;
  readonly noMentionAtPrefix?: boolean;
  readonly everyoneMention?: boolean;
}

export const ChatContent = ({ event, contentOverride, className }: ChatContentProps) => (
  <span className={`whitespace-pre-wrap ${className}`}>{contentOverride ?? event.content}</span>
);
