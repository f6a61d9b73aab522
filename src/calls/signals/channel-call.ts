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
  /** How many take part by the media server, and how many without it. */
  readonly sfu: number;
  readonly p2p: number;
}

type Activity = Pick<VoiceActivityValue, 'mutedPubkeys' | 'streamingPubkeys' | 'voiceRoomPubkeys'>;

/** Who is in a channel's call. `activity`: what its room says, for somebody inside. */
export function channelCallPeople({ otherTransport, present }: VoiceRoster, activity?: Activity): ChannelCall {
  const inRoom = activity?.voiceRoomPubkeys;
  const elsewhere = otherTransport.map(({ author }) => author);
  const those = (is: (member: VoiceRoster['present'][number]) => boolean) =>
    present.filter(is).map(({ author }) => author);
  return {
    participants: [...new Set([...(inRoom ?? those(() => true)), ...elsewhere])],
    muted: new Set([
      ...(activity?.mutedPubkeys ?? those(({ deafened, muted }) => muted || deafened)),
      ...those(({ serverDeafened, serverMuted }) => serverMuted || serverDeafened),
      ...otherTransport.flatMap(({ author, deafened, muted, serverDeafened, serverMuted }) =>
        muted || deafened || serverMuted || serverDeafened ? author : [],
      ),
    ]),
    streaming: activity?.streamingPubkeys ?? new Set(those(({ screen }) => screen)),
    raised: new Set(those(({ hand }) => hand)),
    recording: new Set(those(({ recording }) => recording)),
    refusing: new Set(those(({ noRecord }) => noRecord)),
    sfu: inRoom?.length ?? present.length,
    p2p: otherTransport.length + those(({ alsoOn }) => alsoOn !== undefined).length,
  };
}
