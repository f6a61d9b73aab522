import type { Pubkey } from '#src/core/contracts/ids.ts';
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

/** Several parts of the page show the same call, and a user who is in it sees each change of who speaks. */
const known = new WeakMap<VoiceRoster, Announced>();

/** Lists who is in a channel's call. `activity` is what the call's room reports, if the user is in it. */
export function channelCallPeople(roster: VoiceRoster, activity?: Activity): ChannelCall {
  const announced = known.get(roster) ?? listAnnounced(roster);
  known.set(roster, announced);
  const { call, elsewhere, silenced } = announced;
  if (!activity) return call;
  const { mutedPubkeys, streamingPubkeys, voiceRoomPubkeys: inRoom } = activity;
  return {
    ...call,
    ...(inRoom && { participants: [...new Set([...inRoom, ...elsewhere])], sfu: inRoom.length }),
    muted: new Set([...mutedPubkeys, ...silenced]),
    streaming: streamingPubkeys,
  };
}

function listAnnounced({ otherTransport, present }: VoiceRoster): Announced {
  const elsewhere = otherTransport.map(({ author }) => author);
  const those = (is: (member: VoiceRoster['present'][number]) => boolean) =>
    present.filter(is).map(({ author }) => author);
  const silenced = [
    ...those(({ serverDeafened, serverMuted }) => serverMuted || serverDeafened),
    ...otherTransport.flatMap(({ author, deafened, muted, serverDeafened, serverMuted }) =>
      muted || deafened || serverMuted || serverDeafened ? author : [],
    ),
  ];
  const call = {
    participants: [...new Set([...those(() => true), ...elsewhere])],
    muted: new Set([...those(({ deafened, muted }) => muted || deafened), ...silenced]),
    streaming: new Set(those(({ screen }) => screen)),
    raised: new Set(those(({ hand }) => hand)),
    recording: new Set(those(({ recording }) => recording)),
    refusing: new Set(those(({ noRecord }) => noRecord)),
    sfu: present.length,
    p2p: otherTransport.length + those(({ alsoOn }) => alsoOn !== undefined).length,
  };
  return { call, elsewhere, silenced };
}
