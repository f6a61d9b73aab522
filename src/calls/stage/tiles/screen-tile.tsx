import { EyeOff } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCallIdentityResolver, useStreamWatching } from '../../context.ts';
import { type RoomParticipant, type RoomTrack, useRoomState } from '../../rooms/room-state.ts';
import { streamOwnerOf } from '../people.ts';
import { useParticipantIdentity } from '../people/use-participant-identity.ts';
import { Nameplate } from './nameplate.tsx';
import { ScreenFrame } from './screen-frame.tsx';
import { TileButton } from './tile-parts.tsx';
import { TrackVideo } from './track-video.tsx';

const MESSAGES = messageDescriptorMap({
  stopWatching: { id: 'callStage.stopWatching', defaultMessage: 'Stop watching' },
});

export interface ScreenTileProps {
  readonly participant: RoomParticipant;
  readonly screen: RoomTrack;
  readonly focused: boolean;
  readonly onToggleFocus: () => void;
}

export function ScreenTile({ participant, screen, focused, onToggleFocus }: ScreenTileProps) {
  const { formatMessage } = useAppIntl();
  const identity = useParticipantIdentity(participant);
  const resolve = useCallIdentityResolver();
  const { stopWatching } = useStreamWatching();
  const { isEncrypted } = useRoomState();
  const { track } = screen;
  const stop = () => {
    if (document.fullscreenElement) document.exitFullscreen().catch(() => {}); // full screen ends with the tile anyway
    stopWatching(streamOwnerOf(participant.identity, resolve));
  };
  return (
    <ScreenFrame
      picture={(onElement) =>
        track && !screen.isMuted && <TrackVideo track={track} fit="contain" onElement={onElement} />
      }
      nameplate={<Nameplate participant={participant} identity={identity} isScreen />}
      action={
        !participant.isLocal && (
          <TileButton label={formatMessage(MESSAGES.stopWatching)} onClick={stop}>
            <EyeOff />
          </TileButton>
        )
      }
      owner={participant.isLocal ? undefined : identity}
      details={{ track, encrypted: isEncrypted, participantName: identity.displayName }}
      focused={focused}
      onToggleFocus={onToggleFocus}
    />
  );
}
