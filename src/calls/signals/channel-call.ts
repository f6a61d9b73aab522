import type { Pubkey } from '#src/core/contracts/ids.ts';
import { foldOnce } from '#src/community/view/fold-once.ts';
import type { VoiceActivityValue } from '../context.ts';
import type { VoiceRoster } from './presence.ts';

export interface ChannelCall {
  readonly participants: readonly Pubkey[];
  readonly muted: ReadonlySet<Pubkey>;
  readonly streaming: ReadonlySet<Pubkey>;
  readonly raised: ReadonlySet<Pubkey>;
  readonly recording: ReadonlySet<Pubkey>;
  readonly refusing: ReadonlySet<Pubkey>;
  /** How many members take part through the media server, and how many by another transport. */
  readonly sfu: number;
  readonly p2p: number;
}

type Activity = Pick<VoiceActivityValue, 'mutedPubkeys' | 'streamingPubkeys' | 'voiceRoomPubkeys'>;

interface Announced {
  readonly call: ChannelCall;
  readonly elsewhere: readonly Pubkey[];
  readonly silenced: readonly Pubkey[];
}

/**
 * Lists who is in a channel's call. Anybody with the channel's key can announce invented people, so others than `members`
 * only count if they are connected to the media room. `activity` is what that reports, if the user is in the call.
 */
export function channelCallPeople(roster: VoiceRoster, members: readonly Pubkey[], activity?: Activity): ChannelCall {
  const { call, elsewhere, silenced } = listAnnounced(roster, members);
  if (!activity) return call;
  const { mutedPubkeys, streamingPubkeys, voiceRoomPubkeys: inRoom } = activity;
  return {
    ...call,
    ...(inRoom && { participants: [...new Set([...inRoom, ...elsewhere])], sfu: inRoom.length }),
    muted: new Set([...mutedPubkeys, ...silenced]),
    streaming: streamingPubkeys,
  };
}

/** Cached, because a community with thousands of members can have many channels. */
const setOf = foldOnce((members: readonly Pubkey[]): ReadonlySet<Pubkey> => new Set(members));

/** Cached, because several parts of the page show the same call, and a user who is in it sees each change of who speaks. */
const listAnnounced = foldOnce((roster: VoiceRoster, members: readonly Pubkey[]): Announced => {
  const known = setOf(members);
  const isMember = ({ author }: { readonly author: Pubkey }) => known.has(author);
  const present = roster.present.filter(isMember);
  const otherTransport = roster.otherTransport.filter(isMember);
  const elsewhere = otherTransport.map(({ author }) => author);
  // These can also name people who have joined the community a moment ago.
  const those = (is: (member: VoiceRoster['present'][number]) => boolean) =>
    roster.present.filter(is).map(({ author }) => author);
  const silenced = [
    ...those(({ serverDeafened, serverMuted }) => serverMuted || serverDeafened),
    ...otherTransport.flatMap(({ author, deafened, muted, serverDeafened, serverMuted }) =>
      muted || deafened || serverMuted || serverDeafened ? author : [],
    ),
  ];
  const call = {
    participants: [...new Set([...present.map(({ author }) => author), ...elsewhere])],
    muted: new Set([...those(({ deafened, muted }) => muted || deafened), ...silenced]),
    streaming: new Set(those(({ screen }) => screen)),
    raised: new Set(those(({ hand }) => hand)),
    recording: new Set(those(({ recording }) => recording)),
    refusing: new Set(those(({ noRecord }) => noRecord)),
    sfu: present.length,
    p2p: otherTransport.length + present.filter(({ alsoOn }) => alsoOn !== undefined).length,
  };
  return { call, elsewhere, silenced };
});
