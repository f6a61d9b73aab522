import { Track } from 'livekit-client';
import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCall, useCallIdentityResolver, useSpeakingIdentities } from '../../context.ts';
import { isHevcPublisher } from '../../stage/people.ts';
import type { MediaIdentity } from '../../types.ts';
import { type RoomParticipant, useRoomState } from '../room-state.ts';

const NOBODY: ReadonlySet<Pubkey> = new Set();

/** Provides the call's participants, including who is muted or shares a screen, to the whole app. */
export function PublishPeople(): null {
  const { participants } = useRoomState();
  const resolve = useCallIdentityResolver();
  const { setMutedPubkeys, setStreamingPubkeys, setVoiceRoomPubkeys } = useCall();
  useEffect(() => {
    const people = participants.filter((participant) => !isHevcPublisher(participant, resolve));
    const keysOf = (some: readonly RoomParticipant[]) =>
      verifiedKeys(
        some.map(({ identity }) => identity),
        resolve,
      );
    setVoiceRoomPubkeys([...keysOf(people)]);
    setMutedPubkeys(keysOf(people.filter(({ hasMicrophone }) => !hasMicrophone)));
    setStreamingPubkeys(keysOf(participants.filter(sharesScreen)));
  }, [participants, resolve, setMutedPubkeys, setStreamingPubkeys, setVoiceRoomPubkeys]);
  useEffect(
    () => () => {
      setVoiceRoomPubkeys(undefined);
      setMutedPubkeys(NOBODY);
      setStreamingPubkeys(NOBODY);
    },
    [setMutedPubkeys, setStreamingPubkeys, setVoiceRoomPubkeys],
  );
  return null;
}

const sharesScreen = ({ tracks }: RoomParticipant): boolean =>
  tracks.some(({ source }) => source === Track.Source.ScreenShare);

/** Separate from the others because it changes whenever someone speaks. */
export function PublishSpeakers(): null {
  const speaking = useSpeakingIdentities();
  const resolve = useCallIdentityResolver();
  const { setSpeakingPubkeys } = useCall();
  useEffect(() => setSpeakingPubkeys(verifiedKeys(speaking, resolve)), [speaking, resolve, setSpeakingPubkeys]);
  useEffect(() => () => setSpeakingPubkeys(NOBODY), [setSpeakingPubkeys]);
  return null;
}

function verifiedKeys(
  identities: readonly MediaIdentity[],
  resolve: ReturnType<typeof useCallIdentityResolver>,
): ReadonlySet<Pubkey> {
  const known = identities.map(resolve).filter(({ verified }) => verified);
  return new Set(known.map(({ pubkey }) => pubkey as Pubkey));
}
