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

/** Lists who is in a channel's call. `activity` is what the call's room reports, if the user is in it. */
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
