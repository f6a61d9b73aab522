import { useState } from 'react';
import { StableResults } from '#src/core/stable-results.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { tallyReactions } from '../timeline/fold/reactions/tally-reactions.ts';
import type {
  MessageReactions,
  ReactionIntent,
  ReactionTally,
  TimelineMessage,
  TimelineTransport,
} from '../timeline/fold/types.ts';
import { useSteady } from './use-steady.ts';

/** The reactions under each message. Returns the same object until they change. */
export function useReactionPills(
  reactionsTo: (messageId: string) => readonly TimelineMessage[],
  react: (messageId: string, choice: ReactionIntent) => void,
): NonNullable<TimelineTransport['reactionsFor']> {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const choose = useSteady(react);
  const [known] = useState(
    () =>
      new StableResults<readonly ReactionTally[], MessageReactions>((id, tallies, before) => ({
        tallies,
        react: before?.react ?? ((choice) => choose(id, choice)),
      })),
  );
  return (id) => known.get(id, tallyReactions(reactionsTo(id), self, mutedPubkeys));
}
