// Tells whoever can't see the conversation what others write in it.
import { useContext, useEffect, useState } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useWhenSeen } from '../../read-marks/use-when-seen.ts';
import type { TimelineMessage, TimelineTransport } from '../../timeline/fold/types.ts';
import { useMessagesToShow } from '../../timeline/list/hidden/use-messages-to-show.ts';
import { ReplyPreviewText } from '../../timeline/message/reply-line.tsx';
import { emptyLog, foldArrivals } from './fold-arrivals.ts';

const SEVERAL = messageDescriptor({
  id: 'arrivals.several',
  defaultMessage:
    '{count, plural, one {# new message} other {# new messages}} from {people, plural, =1 {{name}} other {# people}}',
});

/** What comes within this time is told together. */
const GATHER_MS = 1_000;
/** Nobody can listen to one sentence after the other. */
const PAUSE_MS = 5_000;

const NOTHING: readonly never[] = [];

/** What comes while nobody looks is told on the return. */
export function Arrivals({ messages, quarantinedIds }: Pick<TimelineTransport, 'messages' | 'quarantinedIds'>) {
  const { user } = useContext(CurrentUserContext);
  const isBlocked = useUserBlockedPredicate();
  const [log, setLog] = useState(() => emptyLog(nowSeconds()));
  const [noted, setNoted] = useState<readonly TimelineMessage[]>(NOTHING);
  if (noted !== messages) {
    setNoted(messages);
    setLog(foldArrivals(log, messages, nowSeconds()));
  }
  const [isDue, setDue] = useState(false);
  const [told, setTold] = useState<readonly TimelineMessage[]>(NOTHING);
  const isWaiting = log.waiting.length > 0;
  const isTelling = told.length > 0;
  const arrived = useMessagesToShow(isWaiting ? messages.filter(({ id }) => log.waiting.includes(id)) : NOTHING);

  useEffect(() => {
    if (!isTelling && !isWaiting) return undefined;
    const timer = isTelling ? setTimeout(() => setTold(NOTHING), PAUSE_MS) : setTimeout(() => setDue(true), GATHER_MS);
    return () => clearTimeout(timer);
  }, [isTelling, isWaiting]);
  useWhenSeen(isDue, () => {
    if (!isDue) return;
    setDue(false);
    setLog({ ...log, waiting: NOTHING });
    setTold(
      arrived.filter(({ id, pubkey }) => pubkey !== user?.pubkey && !quarantinedIds?.has(id) && !isBlocked(pubkey)),
    );
  });
  const [first] = told;
  return (
    <div aria-live="polite" aria-atomic className="sr-only">
      {first && (told.length === 1 && first.content ? <Said {...first} /> : <Several messages={told} />)}
    </div>
  );
}

/** Without its tags: nobody sees the custom emoji here, and they would be loaded from anywhere. */
const Said = ({ content, pubkey }: TimelineMessage) => (
  <>
    <UserName pubkey={pubkey} />: <ReplyPreviewText content={content} />
  </>
);

function Several({ messages }: Pick<TimelineTransport, 'messages'>) {
  const { formatMessage } = useAppIntl();
  const author = messages[0]?.pubkey;
  const name = useDisplayName(author, useAuthor(author).data?.metadata);
  const people = new Set(messages.map(({ pubkey }) => pubkey)).size;
  return formatMessage(SEVERAL, { count: messages.length, people, name });
}
