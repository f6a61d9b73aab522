'use no memo';

import { LaterPart } from '#src/shell/ui/later-part.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';

const DmUnreadMark = lazyPart('page', async () => (await import('#src/dm/ui/unread-mark.tsx')).DmUnreadMark);

/** Over the icons that lead to private messages, while one is unread. */
export const MessagesMark = ({ className }: { readonly className: string }) => (
  <LaterPart>
    <DmUnreadMark className={className} />
  </LaterPart>
);
