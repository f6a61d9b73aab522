import { useDeferredValue, useEffect, useEffectEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineMentionReadKey, tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import type { MessageExtras } from '#src/chat/conversation/types.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { hasGitRepositories } from '#src/community/protocol/rules/git-entry.ts';
import { scheduleExpirySweep } from '#src/community/sync/store/remove-rumors.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { mentionsMember } from '#src/community/view/read-marks/channel-activity.ts';
import { useCommunityMessageRules } from '#src/community/view/use-community-message-rules.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { ChannelBands } from '#src/community/features/dialogs/bands/channel-bands.tsx';
import { ChannelTopics } from '#src/community/features/topics/channel-topics.tsx';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { useChannelHeading } from '../use-channel-heading.tsx';
import { postExtras } from './post-extras.tsx';
import { useChannelReplyParents } from '#src/community/view/channel/use-channel-reply-parents.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

/** Loaded when needed, because few channels have any. */
const ChannelRepositories = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/features/git/timeline/channel-repositories.tsx')).ChannelRepositories,
);

export interface ChannelUpkeepProps {
  /** All loaded messages of the channel, including replies in threads. */
  readonly messages: readonly TimelineMessage[];
  /** Called with older messages that these reply to. */
  readonly onAnswered?: (answered: readonly TimelineMessage[]) => void;
  /** Whether the channel is a forum. Its posts are marked as read individually, and their pages set the title. */
  readonly hasPosts?: boolean;
  /** The title of the open post. */
  readonly postTitle?: string | undefined;
}

/**
 * Maintains the open channel: loads the messages that others reply to, updates read marks of lists that also contain
 * its messages, sets the page title, shows the titles of posts, and removes expired messages.
 */
export function ChannelUpkeep({ hasPosts = false, messages: latest, onAnswered, postTitle }: ChannelUpkeepProps) {
  // Deferred, so that a new message is rendered first.
  const messages = useDeferredValue(latest);
  const { channel, community, communityId, me } = useCommunityPage();
  const { title } = useChannelHeading();
  usePageTitle(postTitle || (channel && title));
  const known = new Set(messages.map(({ id }) => id));
  const parents = useChannelReplyParents(community, channel ? [channel] : [], messages, known);
  const notify = useEffectEvent((answered: readonly TimelineMessage[]) => onAnswered?.(answered));
  useEffect(() => notify([...parents.values()]), [parents]);

  const communityIdHex = community?.idHex;
  useEffect(() => (communityIdHex ? scheduleExpirySweep(communityIdHex) : undefined), [communityIdHex]);

  const rules = useCommunityMessageRules(community, false);
  const { markRead } = useReadMarker();
  const mention = messages.findLast(
    ({ content, pubkey, tags }) =>
      pubkey !== me && mentionsMember({ author: pubkey as Pubkey, content, tags }, me, rules),
  );
  const threads = hasPosts ? NO_THREADS : newestReplies(messages, me);
  const newest = [...threads.values()].join();
  useWhenSeen(`${channel?.idHex} ${mention?.id} ${newest}`, () => {
    if (mention) markRead(tavrineMentionReadKey(communityId), mention.created_at);
    for (const [rootId, secs] of threads) markRead(tavrineThreadReadKey(rootId), secs);
  });
  useShownMessages(messages);
  return (
    channel && (
      <>
        <ChannelTopics key={channel.idHex} channelId={channel.idHex} extrasOf={hasPosts ? plainExtras : postExtras} />
        {!hasPosts && <ChannelBands />}
        {!hasPosts && hasGitRepositories(channel) && (
          <SeldomPart>
            <ChannelRepositories key={`git:${channel.idHex}`} channel={channel} />
          </SeldomPart>
        )}
      </>
    )
  );
}

const NO_THREADS: ReadonlyMap<string, number> = new Map();
const PLAIN: MessageExtras = {};
const plainExtras = () => PLAIN;

/** The time of the latest reply in each thread in which the member has written. */
function newestReplies(messages: readonly TimelineMessage[], me: string | undefined): ReadonlyMap<string, number> {
  const own = new Set(
    messages.flatMap((message) => (message.pubkey === me ? (commentRootEventId(message) ?? message.id) : [])),
  );
  const newest = new Map<string, number>();
  for (const message of messages) {
    const rootId = commentRootEventId(message);
    if (rootId && own.has(rootId)) newest.set(rootId, Math.max(newest.get(rootId) ?? 0, message.created_at));
  }
  return newest;
}
