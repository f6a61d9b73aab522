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
/** Anybody can comment under any number of names, and relays take only so long a request. */
const MAX_COMMENTERS = 100;

/** Puts the repositories of channels on the live subscription for as long as it is mounted. */
export function FollowedGitActivity(): null {
  const eventStore = useEventStore();
  const self = useCurrentUser().user?.pubkey;
  const channels = useSyncExternalStore(onFollowedChannelsChange, followedChannels);
  const forumAsChat = useForumAsChat();
  const repositories = followedRepositories(channels, (channel) => !isForumView(channel, forumAsChat));
  const tickets = useGitTicketRoots(repositories);
  /** Who has said something since the tickets were read. What they take back is heard of by their names. */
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
