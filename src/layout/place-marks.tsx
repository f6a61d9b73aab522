'use no memo';

// Marks over the icons that lead to places of the program.
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const DmUnreadMark = lazyPart('page', async () => (await import('#src/dm/read-marks/unread-mark.tsx')).DmUnreadMark);
const UnreadInvitesMark = lazyPart(
  'page',
  async () => (await import('#src/discover/join/invites-mark.tsx')).InvitesMark,
);

interface PlaceMarkProps {
  readonly className: string;
}

/** While a private message is unread. */
export const MessagesMark = (props: PlaceMarkProps) => (
  <LaterPart>
    <DmUnreadMark {...props} />
  </LaterPart>
);

/** While an invite is unread, which lies among the notifications. */
export const InvitesMark = (props: PlaceMarkProps) => (
  <LaterPart>
    <UnreadInvitesMark {...props} />
  </LaterPart>
);
