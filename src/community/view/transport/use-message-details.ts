import { useQueryClient } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { parsePollTags, tallyPollVotes } from '#src/chat/timeline/fold/events/polls.ts';
import { REACTION_TEXTS } from '#src/chat/timeline/fold/reactions/reaction-texts.ts';
import { forgetOpenedChatRumor } from '#src/community/sync/opening/opened-wraps.ts';
import { forgetRetraction, rememberRetraction } from '#src/community/sync/rows/retracted-reactions.ts';
import type { ChatRowSet } from '#src/community/sync/rows/types.ts';
import type {
  MessagePoll,
  MessageReactions,
  MessageZaps,
  PollVote,
  ReactionIntent,
  ReactionTally,
  TimelineMessage,
  TimelineTransport,
} from '#src/chat/timeline/fold/types.ts';
import { CHAT_MESSAGE_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';
import { channelQueryKey, removeChannelRow } from '#src/community/sync/send/channel-rows.ts';
import type * as ChannelWrites from '#src/community/sync/send/channel-writes.ts';
import { toastUnsigned } from '#src/community/sync/send/toast-unsigned.ts';
import { translate } from '#src/i18n/translate.ts';
import { claimOf, provenZap, useOnchainProofs } from '#src/wallet/zaps/onchain-proofs.ts';
import { tallyZaps } from '#src/wallet/zaps/tally-zaps.ts';
import type { Zap } from '#src/wallet/zaps/types.ts';
import { tallyReactionGroups } from './message-tallies.ts';
import { OneAtATime } from '#src/core/one-at-a-time.ts';
import { StableResults } from '#src/core/stable-results.ts';

/** Sends events other than messages. Does nothing if `write` returns `undefined`. */
export type SendInChannel = (write: (writes: typeof ChannelWrites) => ChannelSendInput | undefined) => Promise<void>;

interface ReactionSource {
  readonly tallies: readonly ReactionTally[];
  readonly target: ChannelWrites.ReactionTarget;
}

interface PollSource {
  readonly votes: readonly PollVote[];
  readonly tags: string[][];
  readonly viewer: string | undefined;
}

interface ZapSource {
  readonly zaps: readonly Zap[];
  readonly viewer: string | undefined;
}

type MessageDetails = Required<Pick<TimelineTransport, 'reactionsFor' | 'zapsFor' | 'onchainClaims' | 'pollFor'>>;

/** The reactions, zaps and polls of a channel's messages. Each message gets the same objects until they change. */
export function useMessageDetails(
  { pollVotes, reactions, zaps }: Pick<ChatRowSet, 'pollVotes' | 'reactions' | 'zaps'>,
  messages: ReadonlyMap<string, TimelineMessage>,
  viewer: string | undefined,
  muted: ReadonlySet<string>,
  channelIdHex: ChannelId | undefined,
  send: SendInChannel,
): MessageDetails {
  const react = useReact(viewer, channelIdHex, send);
  const proofs = useOnchainProofs();
  const known = useMemo(
    () => ({
      reactions: new StableResults<ReactionSource, MessageReactions>((_, { tallies, target }, before) => ({
        tallies,
        react: before?.react ?? ((choice) => react(target, choice)),
      })),
      zaps: new StableResults<ZapSource, MessageZaps>((_, source) => ({
        tally: tallyZaps(source.zaps, source.viewer),
      })),
      polls: new StableResults<PollSource, MessagePoll>((id, { tags, votes, viewer: voter }, before) => {
        return {
          tally: tallyPollVotes(votes, parsePollTags({ tags }), voter),
          vote: before?.vote ?? ((optionIds) => send(({ voteIn }) => voteIn(id, optionIds, expirationOf(tags)))),
        };
      }),
    }),
    [react, send],
  );
  return {
    reactionsFor: (id) => {
      const { kind = CHAT_MESSAGE_KIND, pubkey } = messages.get(id) ?? {};
      const tallies = tallyReactionGroups(reactions.get(id), viewer, muted);
      return known.reactions.get(id, { tallies, target: { id, kind, pubkey } });
    },
    zapsFor: (id) => {
      // A zap doesn't make a muted user visible again.
      const shownZaps = zaps.get(id)?.filter(({ pubkey }) => !muted.has(pubkey));
      const author = messages.get(id)?.pubkey;
      return (
        shownZaps && known.zaps.get(id, { zaps: shownZaps.flatMap((zap) => provenZap(zap, author, proofs)), viewer })
      );
    },
    onchainClaims: [...zaps].flatMap(([id, messageZaps]) =>
      messageZaps.flatMap((zap) => claimOf(zap, messages.get(id)?.pubkey) ?? []),
    ),
    pollFor: (id) => {
      const poll = messages.get(id);
      if (poll?.kind !== POLL_KIND) return undefined;
      return known.polls.get(id, { votes: pollVotes.get(id) ?? [], tags: poll.tags, viewer });
    },
  };
}

function useReact(viewer: string | undefined, channelIdHex: ChannelId | undefined, send: SendInChannel) {
  const queryClient = useQueryClient();
  const [additions] = useState(() => new OneAtATime());
  return useMemo(() => {
    const withdraw = async (reactionId: EventId) => {
      if (!viewer || !channelIdHex) return;
      // Removes the reaction immediately, before the deletion is signed.
      forgetOpenedChatRumor(reactionId);
      rememberRetraction(reactionId, viewer);
      removeChannelRow(queryClient, channelIdHex, reactionId);
      try {
        await send((writes) => writes.reactionWithdrawal(reactionId));
      } catch (error) {
        toastUnsigned(error, translate(REACTION_TEXTS.notRemoved));
        forgetRetraction(reactionId, viewer);
        await queryClient.invalidateQueries({ queryKey: channelQueryKey(channelIdHex) });
      }
    };
    const add = (target: ChannelWrites.ReactionTarget, choice: ReactionIntent) =>
      additions.run(`${target.id} ${choice.content}`, () =>
        send(({ reactionTo }) => reactionTo(target, choice)).catch((error: unknown) =>
          toastUnsigned(error, translate(REACTION_TEXTS.notSent)),
        ),
      );
    return (target: ChannelWrites.ReactionTarget, choice: ReactionIntent): void => {
      if (choice.mineEventId) void withdraw(choice.mineEventId as EventId);
      else void add(target, choice);
    };
  }, [additions, queryClient, viewer, channelIdHex, send]);
}
