// Tells which connections are people, and who owns a stream.
import { Track } from 'livekit-client';
import type { RoomParticipant } from '../rooms/room-state.ts';
import type { CallIdentityResolver, MediaIdentity } from '../types.ts';

/** The name that the desktop shell gives to the screen track that it publishes. */
export const HEVC_TRACK_NAME = 'Sarvik H.265 screen share';

/** Whether a connection only carries somebody's screen, encoded by the desktop shell. It doesn't count as a person. */
export function isHevcPublisher(participant: RoomParticipant, resolve: CallIdentityResolver): boolean {
  const { verified, role } = resolve(participant.identity);
  const [track, ...others] = participant.tracks;
  return (
    verified &&
    role === 'screen-share' &&
    track?.name === HEVC_TRACK_NAME &&
    track.source === Track.Source.ScreenShare &&
    track.publication.kind === Track.Kind.Video &&
    others.length === 0
  );
}

/** The owner's public key, or the identity itself while nobody has claimed it. */
export function streamOwnerOf(identity: MediaIdentity, resolve: CallIdentityResolver): string {
  const { verified, pubkey } = resolve(identity);
  return verified ? pubkey : identity;
}

/** The same for all devices of a person. */
export function callPersonKey(identity: MediaIdentity, resolve: CallIdentityResolver): string {
  const { verified, pubkey } = resolve(identity);
  return verified ? `pubkey:${pubkey}` : `identity:${identity}`;
}

/** Lists each person once, by the first of their devices. */
export function listCallPeople(
  participants: readonly RoomParticipant[],
  resolve: CallIdentityResolver,
): RoomParticipant[] {
  const people = new Map<string, RoomParticipant>();
  for (const participant of participants) {
    const key = callPersonKey(participant.identity, resolve);
    if (!people.has(key) && !isHevcPublisher(participant, resolve)) people.set(key, participant);
  }
  return [...people.values()];
}

export const countCallPeople = (participants: readonly RoomParticipant[], resolve: CallIdentityResolver): number =>
  listCallPeople(participants, resolve).length;
