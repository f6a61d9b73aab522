// Announces new messages of others to screen readers.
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
import type { DisplayIdentity } from '../../timeline/message/types.ts';
import type { ConversationProps } from '../types.ts';
import { emptyLog, foldArrivals } from './fold-arrivals.ts';

const SEVERAL = messageDescriptor({
  id: 'arrivals.several',
  defaultMessage:
    '{count, plural, one {# new message} other {# new messages}} from {people, plural, =1 {{name}} one {# person} other {# people}}',
});

/** Messages that arrive within this time are announced together. */
const GATHER_MS = 1_000;
/** The minimum pause between announcements. */
const PAUSE_MS = 5_000;

const NOTHING: readonly never[] = [];

interface ArrivalsProps extends Pick<TimelineTransport, 'messages' | 'quarantinedIds'> {
  /** Provides the author's name where people have no profiles. */
  readonly messageExtras?: ConversationProps['messageExtras'];
}

/** Messages that arrive while the page is hidden are announced when the user returns. */
export function Arrivals({ messageExtras, messages, quarantinedIds }: ArrivalsProps) {
  const { user } = useContext(CurrentUserContext);
  const isBlocked = useUserBlockedPredicate();
  const [log, setLog] = useState(() => emptyLog(nowSeconds()));
  const [noted, setNoted] = useState<readonly TimelineMessage[]>(NOTHING);
  if (noted !== messages) {
    setNoted(messages);
    setLog(foldArrivals(log, messages, nowSeconds()));
  }
  const [isDue, setDue] = useState(false);
  const [announced, setAnnounced] = useState<readonly TimelineMessage[]>(NOTHING);
  const isWaiting = log.waiting.length > 0;
  const isAnnouncing = announced.length > 0;
  const arrived = useMessagesToShow(isWaiting ? messages.filter(({ id }) => log.waiting.includes(id)) : NOTHING);

  useEffect(() => {
    if (!isAnnouncing && !isWaiting) return undefined;
    const timer = isAnnouncing
      ? setTimeout(() => setAnnounced(NOTHING), PAUSE_MS)
      : setTimeout(() => setDue(true), GATHER_MS);
    return () => clearTimeout(timer);
  }, [isAnnouncing, isWaiting]);
  useWhenSeen(isDue, () => {
    if (!isDue) return;
    setDue(false);
    setLog({ ...log, waiting: NOTHING });
    setAnnounced(
      arrived.filter(
        (message) =>
          message.pubkey !== user?.pubkey &&
          !messageExtras?.(message).identityOverride?.isReader &&
          !quarantinedIds?.has(message.id) &&
          !isBlocked(message.pubkey),
      ),
    );
  });
  const [first] = announced;
  const identity = first && messageExtras?.(first).identityOverride;
  return (
    <div aria-live="polite" aria-atomic className="sr-only">
      {first &&
        (announced.length === 1 && first.content ? (
          <Said {...first} identity={identity} />
        ) : (
          <Several messages={announced} identity={identity} />
        ))}
    </div>
  );
}

interface IdentityProps {
  /** The first message's author, if that person has no profile. */
  readonly identity: DisplayIdentity | undefined;
}

/** Without the tags, so that custom emoji aren't loaded for an invisible text. */
const Said = ({ content, identity, pubkey }: TimelineMessage & IdentityProps) => (
  <>
    {identity ? identity.name : <UserName pubkey={pubkey} />}: <ReplyPreviewText content={content} />
  </>
);

function Several({ identity, messages }: Pick<TimelineTransport, 'messages'> & IdentityProps) {
  const { formatMessage } = useAppIntl();
  const author = identity ? undefined : messages[0]?.pubkey;
  const profileName = useDisplayName(author, useAuthor(author).data?.metadata);
  const people = new Set(messages.map(({ pubkey }) => pubkey)).size;
  return formatMessage(SEVERAL, { count: messages.length, people, name: identity?.name ?? profileName });
}
