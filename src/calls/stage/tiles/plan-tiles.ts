// Decides which tiles the stage of a call shows.
import { Track } from 'livekit-client';
import type { RoomParticipant, RoomTrack } from '../../rooms/room-state.ts';
import type { CallIdentityResolver, MediaIdentity } from '../../types.ts';
import { callPersonKey, listCallPeople, streamOwnerOf } from '../people.ts';

export type StageTile =
  | { readonly kind: 'own screen'; readonly key: string }
  | VideoStageTile
  | { readonly kind: 'invite'; readonly key: string; readonly participant: RoomParticipant; readonly owner: string }
  | { readonly kind: 'avatar'; readonly key: string; readonly participant: RoomParticipant };

export interface VideoStageTile {
  readonly kind: 'camera' | 'screen';
  readonly key: string;
  readonly participant: RoomParticipant;
  readonly track: RoomTrack;
}

export interface StageView {
  readonly resolve: CallIdentityResolver;
  /** Owners of the streams that the user has asked to watch. */
  readonly watching: ReadonlySet<string>;
  readonly mayVideo: (pubkey: string) => boolean;
  /** The user's own screen, if the desktop shell sends it. */
  readonly ownScreen: { readonly isShown: boolean; readonly publisher: MediaIdentity | undefined };
}

export interface StagePlan {
  readonly tiles: readonly StageTile[];
  /** Everybody else who shares a screen, watched or not, sorted. */
  readonly sharers: readonly string[];
}

export const OWN_SCREEN_KEY = 'local:hevc-screen-share';

const VIDEO_KINDS = [
  [Track.Source.Camera, 'camera'],
  [Track.Source.ScreenShare, 'screen'],
] as const;

export function planTiles(participants: readonly RoomParticipant[], view: StageView): StagePlan {
  const { resolve, watching, mayVideo, ownScreen } = view;
  const seen = participants.filter(({ isLocal, identity }) => isLocal || mayVideo(resolve(identity).pubkey));
  const isOwnCopy = ({ identity }: RoomParticipant) => identity === ownScreen.publisher;

  const videos = seen.flatMap(videoTiles).filter(({ kind, participant }) => {
    if (kind === 'camera' || participant.isLocal) return true;
    return watching.has(streamOwnerOf(participant.identity, resolve)) && !(ownScreen.isShown && isOwnCopy(participant));
  });
  const sharing = new Map<string, RoomParticipant>();
  for (const participant of seen) {
    const owner = streamOwnerOf(participant.identity, resolve);
    if (!participant.isLocal && !isOwnCopy(participant) && !sharing.has(owner) && sharesScreen(participant)) {
      sharing.set(owner, participant);
    }
  }
  const onCamera = new Set(
    videos
      .filter(({ kind }) => kind === 'camera')
      .map(({ participant }) => callPersonKey(participant.identity, resolve)),
  );
  return {
    tiles: [
      ...(ownScreen.isShown ? [{ kind: 'own screen', key: OWN_SCREEN_KEY } as const] : []),
      ...videos,
      ...[...sharing]
        .filter(([owner]) => !watching.has(owner))
        .map(
          ([owner, participant]) => ({ kind: 'invite', key: `${owner}:stream-invite`, participant, owner }) as const,
        ),
      ...listCallPeople(participants, resolve)
        .filter(({ identity }) => !onCamera.has(callPersonKey(identity, resolve)))
        .map((participant) => ({ kind: 'avatar', key: `${participant.identity}:avatar`, participant }) as const),
    ],
    sharers: [...sharing.keys()].toSorted(),
  };
}

/** Only tracks that have been received, and one of each kind, whatever a client publishes. */
const videoTiles = (participant: RoomParticipant): VideoStageTile[] =>
  VIDEO_KINDS.flatMap(([source, kind]) => {
    const track = participant.tracks.find((each) => each.source === source && each.track);
    return track ? [{ kind, key: `${participant.identity}:${source}`, participant, track }] : [];
  });

const sharesScreen = ({ tracks }: RoomParticipant): boolean =>
  tracks.some(({ source }) => source === Track.Source.ScreenShare);

export const isVideoTile = (tile: StageTile): tile is VideoStageTile =>
  tile.kind === 'camera' || tile.kind === 'screen';

/**
 * Keys of all visible shared screens, in the order of the tiles. The user's own screen, if the shell sends it, comes
 * last.
 */
export function shareKeysOf(tiles: readonly StageTile[]): string[] {
  const keys = tiles.filter(({ kind }) => kind === 'screen').map(({ key }) => key);
  return tiles.some(({ kind }) => kind === 'own screen') ? [...keys, OWN_SCREEN_KEY] : keys;
}

/** The tile of the loudest speaker with a camera, or else of the loudest speaker. */
export function speakingKeyOf(tiles: readonly StageTile[], speaking: readonly MediaIdentity[]): string | undefined {
  const keys = new Set(tiles.map(({ key }) => key));
  const ofKind = (kind: string) => speaking.map((identity) => `${identity}:${kind}`).find((key) => keys.has(key));
  return ofKind(Track.Source.Camera) ?? ofKind('avatar');
}
