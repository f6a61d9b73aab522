import { useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { POLL_KIND, POLL_RESPONSE_KIND } from '#src/core/nostr/kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { parsePollTags, tallyPollVotes } from '#src/chat/timeline/fold/events/polls.ts';
import type { MessagePoll, PollVote, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useGroupWrite } from '../data/use-group-write.ts';
import { useRelayEvents } from '../data/use-relay-events.ts';

/** The known votes on a group's polls. */
export const pollVotesKey = (relay: RelayUrl, groupId: string) => ['nip29', 'poll-votes', relay, groupId] as const;

const FRESH_MS = 15_000;
const READ_AGAIN_MS = 30_000;
const VOTES_OF_EACH = 500;

interface PollSource {
  readonly tags: TimelineMessage['tags'];
  readonly votes: readonly PollVote[];
  readonly viewer: string | undefined;
}

/** The polls among these messages of a group. Votes are separate events on its relay. */
export function useGroupPolls(
  relayUrl: RelayUrl,
  groupId: string,
  messages: readonly TimelineMessage[],
): (id: string) => MessagePoll | undefined {
  const viewer = useContext(CurrentUserContext).user?.pubkey;
  const queryClient = useQueryClient();
  const write = useGroupWrite(relayUrl);
  const polls = new Map(messages.flatMap((message) => (message.kind === POLL_KIND ? [[message.id, message]] : [])));
  const ids = [...polls.keys()].toSorted();
  const votesKey = pollVotesKey(relayUrl, groupId);
  const { data } = useRelayEvents({
    queryKey: [...votesKey, ...ids],
    relay: relayUrl,
    filter:
      ids.length > 0
        ? { kinds: [POLL_RESPONSE_KIND], '#e': ids, '#h': [groupId], limit: VOTES_OF_EACH * ids.length }
        : undefined,
    freshMs: FRESH_MS,
    refetchMs: READ_AGAIN_MS,
  });
  // Older messages add polls, which starts a new query. The known votes are kept until it has finished.
  const [votes, setVotes] = useState<readonly Rumor[]>([]);
  if (data && data !== votes) setVotes(data);

  const vote = useSteady(async (pollId: string, optionIds: readonly string[]) => {
    const tags = [['e', pollId], ['h', groupId], ...optionIds.map((id) => ['response', id])];
    const event = await write({ kind: POLL_RESPONSE_KIND, tags });
    queryClient.setQueriesData<readonly Rumor[]>({ queryKey: votesKey }, (known = []) => [event, ...known]);
    void queryClient.invalidateQueries({ queryKey: votesKey });
  });
  const [known] = useState(
    () =>
      new StableResults<PollSource, MessagePoll>((id, { tags, viewer: voter, votes: own }, before) => {
        return {
          tally: tallyPollVotes(own, parsePollTags({ tags }), voter),
          vote: before?.vote ?? ((optionIds) => vote(id, optionIds)),
        };
      }),
  );
  return (id) => {
    const poll = polls.get(id);
    return poll && known.get(id, { tags: poll.tags, viewer, votes: votes.flatMap((event) => votesIn(event, id)) });
  };
}

const votesIn = ({ created_at, pubkey, tags }: Rumor, pollId: string): PollVote[] =>
  tags.some(([name, id]) => name === 'e' && id === pollId)
    ? [
        {
          pubkey,
          optionIds: tags.flatMap(([name, id]) => (name === 'response' && id ? [id] : [])),
          ms: created_at * 1000,
        },
      ]
    : [];
