// An immutable snapshot of a media room for rendering, because the client's own objects are mutable.
import { replaceEqualDeep } from '@tanstack/react-query';
import {
  type ConnectionState,
  type Participant,
  type Room,
  RoomEvent,
  Track,
  type TrackPublication,
} from 'livekit-client';
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { MediaIdentity } from '../types.ts';
import { onRoomEvents } from './room-events.ts';

export interface RoomTrack {
  readonly sid: string;
  readonly source: Track.Source;
  readonly name: string;
  readonly isMuted: boolean;
  /** Undefined until the track is received. */
  readonly track: Track | undefined;
  readonly publication: TrackPublication;
}

export interface RoomParticipant {
  readonly identity: MediaIdentity;
  readonly isLocal: boolean;
  readonly hasMicrophone: boolean;
  readonly hasCamera: boolean;
  readonly hasScreenShare: boolean;
  /** By the media server's clock. */
  readonly joinedMs: number | undefined;
  readonly tracks: readonly RoomTrack[];
  readonly participant: Participant;
}

export interface RoomState {
  readonly connection: ConnectionState;
  /** End-to-end: the media server can't decrypt the media. */
  readonly isEncrypted: boolean;
  /** The local device first. */
  readonly participants: readonly RoomParticipant[];
}

const CHANGES = [
  RoomEvent.ConnectionStateChanged,
  RoomEvent.Connected,
  RoomEvent.Reconnected,
  RoomEvent.ParticipantConnected,
  RoomEvent.ParticipantDisconnected,
  RoomEvent.TrackPublished,
  RoomEvent.TrackUnpublished,
  RoomEvent.TrackSubscribed,
  RoomEvent.TrackUnsubscribed,
  RoomEvent.TrackMuted,
  RoomEvent.TrackUnmuted,
  RoomEvent.LocalTrackPublished,
  RoomEvent.LocalTrackUnpublished,
  RoomEvent.ParticipantEncryptionStatusChanged,
];

/** All components share one snapshot per room. Its listeners are released together with the room. */
const watched = new WeakMap<Room, { state: RoomState; readonly changes: Listeners }>();

function watchedRoom(room: Room) {
  const known = watched.get(room);
  if (known) return known;
  const read = { state: readRoom(room), changes: new Listeners() };
  watched.set(room, read);
  onRoomEvents(room, CHANGES, () => {
    const state = replaceEqualDeep(read.state, readRoom(room));
    if (state === read.state) return;
    read.state = state;
    read.changes.notify();
  });
  return read;
}

/** Returns the same object until something in it changes. The same applies to each participant. */
export const roomState = (room: Room): RoomState => watchedRoom(room).state;

export const watchRoom = (room: Room, onChange: () => void): Release => watchedRoom(room).changes.subscribe(onChange);

const readRoom = (room: Room): RoomState => ({
  connection: room.state,
  isEncrypted: room.isE2EEEnabled,
  participants: [room.localParticipant, ...room.remoteParticipants.values()]
    .filter(({ identity }) => identity !== '')
    .map(readParticipant),
});

const readParticipant = (participant: Participant): RoomParticipant => ({
  identity: participant.identity,
  isLocal: participant.isLocal,
  hasMicrophone: participant.isMicrophoneEnabled,
  hasCamera: participant.isCameraEnabled,
  hasScreenShare: participant.isScreenShareEnabled,
  joinedMs: participant.joinedAt?.getTime(),
  tracks: [...participant.trackPublications.values()].map((publication) => ({
    sid: publication.trackSid,
    source: sourceOf(publication),
    name: publication.trackName,
    isMuted: publication.isMuted,
    track: publication.track,
    publication,
  })),
  participant,
});

const PICTURES: ReadonlySet<Track.Source> = new Set([Track.Source.Camera, Track.Source.ScreenShare]);
const SOUNDS: ReadonlySet<Track.Source> = new Set([Track.Source.Microphone, Track.Source.ScreenShareAudio]);

/**
 * Clients choose the sources of their tracks themselves. A voice that is called a camera would otherwise be played with
 * the picture, even if its sender was muted.
 */
const sourceOf = ({ kind, source }: TrackPublication): Track.Source =>
  (kind === Track.Kind.Audio ? PICTURES : SOUNDS).has(source) ? Track.Source.Unknown : source;

export const MediaRoomContext = createContext<Room | undefined>(undefined);

export function useMediaRoom(): Room {
  const room = useContext(MediaRoomContext);
  if (!room) throw new Error('useMediaRoom must be used inside a call');
  return room;
}

export function useRoomState(): RoomState {
  const room = useMediaRoom();
  return useSyncExternalStore(
    (onChange) => watchRoom(room, onChange),
    () => roomState(room),
  );
}

/** The local participant; `undefined` until the room is joined. */
export const useOwnParticipant = (): RoomParticipant | undefined =>
  useRoomState().participants.find(({ isLocal }) => isLocal);
