import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { hasCalls } from '#src/chat/timeline/list/page/channel-traits.ts';
import type { ChannelCalls } from '#src/community/view/channel/channel-calls.ts';
import { channelCallPeople } from '../../signals/channel-call.ts';
import type { VoiceRoster } from '../../signals/presence.ts';
import { voiceRosterOf, watchVoiceRoster } from '../../signals/roster-watch.ts';

export type ChannelRosters = Pick<ChannelCalls, 'isKnown' | 'membersOf' | 'watch'>;

export interface ChannelRostersSourceProps {
  readonly onReady: (rosters: ChannelRosters) => void;
}

/** Provides the participants of the channels' calls to the page. Renders nothing. */
export function ChannelRostersSource({ onReady }: ChannelRostersSourceProps): null {
  const { nostr } = useNostr();
  useEffect(
    () =>
      onReady({
        isKnown: true,
        membersOf,
        watch: (community, channel, onChange) =>
          hasCalls(channel) ? watchVoiceRoster(nostr, community, channel, onChange) : () => {},
      }),
    [nostr, onReady],
  );
  return null;
}

interface KnownPeople {
  readonly roster: VoiceRoster;
  readonly people: readonly Pubkey[];
}

/** By the list of members and the public key of the channel's stream. */
const lists = new WeakMap<readonly Pubkey[], Map<Pubkey, KnownPeople>>();

/** Returns the same array until the participants change. */
const membersOf: ChannelCalls['membersOf'] = (channel, members) => {
  const { pk } = channel.current.group;
  const roster = voiceRosterOf(channel);
  const known = lists.get(members) ?? new Map<Pubkey, KnownPeople>();
  lists.set(members, known);
  const before = known.get(pk);
  if (before?.roster === roster) return before.people;
  const { participants } = channelCallPeople(roster, members);
  const people = before?.people.join() === participants.join() ? before.people : participants;
  known.set(pk, { roster, people });
  return people;
};
