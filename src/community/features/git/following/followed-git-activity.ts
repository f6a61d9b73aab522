import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useGitTicketRoots } from '#src/core/wire/git/use-git-ticket-roots.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { followedChannels, onFollowedChannelsChange } from '#src/community/sync/wire/start-community-wire.ts';
import { isForumView, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { followedRepositories, gitWireInputs } from './git-wire-inputs.ts';
import { takeGitEvents } from './take-git-events.ts';

const FEATURE = 'repositories';
/** Limits the length of the request, as anybody can comment under any number of keys. */
const MAX_COMMENTERS = 100;

/** Keeps the channels' repositories on the live subscription while mounted. */
export function FollowedGitActivity(): null {
  const eventStore = useEventStore();
  const self = useCurrentUser().user?.pubkey;
  const channels = useSyncExternalStore(onFollowedChannelsChange, followedChannels);
  const forumAsChat = useForumAsChat();
  const repositories = followedRepositories(channels, (channel) => !isForumView(channel, forumAsChat));
  const tickets = useGitTicketRoots(repositories);
  /** Authors of comments that arrived after the tickets were read. Their deletions are requested by author. */
  const [commenters, setCommenters] = useState<readonly Pubkey[]>([]);
  useEffect(() => {
    if (!self || repositories.length === 0) return;
    const authors = [...new Set([...tickets.authors, ...commenters])].toSorted();
    setWireInputs(FEATURE, gitWireInputs(repositories, { ...tickets, authors }));
  }, [self, repositories, tickets, commenters]);
  useEffect(() => {
    if (!self || repositories.length === 0) return undefined;
    const onComment = (author: Pubkey) =>
      setCommenters((known) => (known.includes(author) || known.length >= MAX_COMMENTERS ? known : [...known, author]));
    return takeGitEvents(eventStore, self, { repositories, roots: tickets.roots, onComment });
  }, [eventStore, self, repositories, tickets]);
  useEffect(() => {
    if (repositories.length === 0) setWireInputs(FEATURE, []);
  }, [repositories]);
  useEffect(() => () => setWireInputs(FEATURE, []), []);
  return null;
}
