import { useStreamWatching, useVoiceActivity } from '../../context.ts';
import { LiveBadge } from '../../people/badges.tsx';
import { VoiceUserContextMenu } from '../../people/voice-user-menu.tsx';
import type { RoomParticipant, RoomTrack } from '../../rooms/room-state.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { CallAvatar, AvatarBackdrop } from '../people/call-avatar.tsx';
import { useParticipantIdentity } from '../people/use-participant-identity.ts';
import { Nameplate } from './nameplate.tsx';
import { FocusToggleButton, RaisedHandBadge, TileCorner, TileFoot } from './tile-parts.tsx';
import { TrackVideo } from './track-video.tsx';

/** "whole": the video is shown uncropped. "self": the user's own small tile over that of the other person. */
export type TileView = 'small' | 'large' | 'whole' | 'self';

/** Sizes of avatars, which shrink with the tile. */
const SIZES = {
  large: 'size-[min(7rem,55cqh)]!',
  largeCamera: 'size-[min(6rem,55cqh)]!',
  small: 'size-[min(40cqh,max(4rem,25cqh))]!',
};

/** In low tiles, the name would cover the face. */
const ABOVE_NAME = '[@container(max-height:8rem)]:bottom-6';

export interface PersonTileProps {
  readonly participant: RoomParticipant;
  /** The person's camera. Without one, or while it is off, the tile shows their avatar. */
  readonly camera: RoomTrack | undefined;
  readonly isSpeaking: boolean;
  readonly view: TileView;
  readonly focused: boolean;
  readonly onToggleFocus: () => void;
}

export function PersonTile({ participant, camera, isSpeaking, view, focused, onToggleFocus }: PersonTileProps) {
  const { isLocal } = participant;
  const identity = useParticipantIdentity(participant);
  const { person, pubkey, verified, displayName } = identity;
  const { streamingPubkeys } = useVoiceActivity();
  const { watch } = useStreamWatching();
  const picture = camera && !camera.isMuted ? camera.track : undefined;
  const isSmall = view === 'small' || view === 'self';
  const tile = (
    <div className="group/tile relative grid size-full place-items-center overflow-hidden rounded-lg bg-secondary [container-type:size]">
      {!picture && <AvatarBackdrop person={person} />}
      <div className={cn('absolute inset-0 grid place-items-center', !picture && view !== 'self' && ABOVE_NAME)}>
        {picture ? (
          <TrackVideo track={picture} fit={view === 'whole' ? 'contain' : 'cover'} isMirrored={isLocal} />
        ) : (
          <CallAvatar
            person={person}
            isSpeaking={isSpeaking && !camera}
            className={isSmall ? SIZES.small : camera ? SIZES.largeCamera : SIZES.large}
          />
        )}
      </div>
      {isSpeaking && camera && <SpeakingFrame />}
      <TileCorner at="left">
        <RaisedHandBadge person={person} />
      </TileCorner>
      <TileCorner at="right">
        <FocusToggleButton focused={focused} onClick={onToggleFocus} />
      </TileCorner>
      <TileFoot>
        <Nameplate participant={participant} identity={identity} isNamed={view !== 'self'} />
        {person && streamingPubkeys.has(person) && <LiveBadge onWatch={isLocal ? undefined : () => watch(person)} />}
      </TileFoot>
    </div>
  );
  if (isLocal) return tile;
  return (
    <VoiceUserContextMenu pubkey={pubkey} displayName={displayName} verified={verified}>
      {tile}
    </VoiceUserContextMenu>
  );
}

/** Lies over the video, where the edge of the stage can't cut it off. */
const SpeakingFrame = () => (
  <span
    aria-hidden
    className="pointer-events-none absolute inset-0 rounded-lg shadow-[inset_0_0_0_3px_hsl(var(--success)),inset_0_0_1rem_hsl(var(--success)/0.5)]"
  />
);
