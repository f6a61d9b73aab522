import { MessagesSquare } from 'lucide-react';
import type { MessageExtras } from '#src/chat/conversation/types.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { forumTitle } from '#src/community/admin/forum/forum-titles.ts';

const PLAIN: MessageExtras = {};

/** Shows a post's title above its text. */
export const postExtras = rememberPerRow((message: TimelineMessage): MessageExtras => {
  const title = forumTitle(message);
  if (!title) return PLAIN;
  const heading = (
    <h3 className="flex gap-1.5 font-semibold wrap-anywhere">
      <MessagesSquare aria-hidden className="mt-1 size-4 flex-none text-muted-foreground" />
      {title}
    </h3>
  );
  return { heading };
});
