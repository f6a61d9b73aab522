import { MonitorUp } from 'lucide-react';
import { useCallback } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCallFeatures } from '../../context.ts';
import { useRoomState } from '../../rooms/room-state.ts';
import { ScreenFrame } from './screen-frame.tsx';
import { NAMEPLATE } from './tile-parts.tsx';

const MESSAGES = messageDescriptorMap({
  yourScreenLower: { id: 'callStage.yourScreenLower', defaultMessage: 'your screen' },
  yourScreenHevc: { id: 'callStage.yourScreenHevc', defaultMessage: 'Your screen (H.265)' },
});

export interface OwnScreenTileProps {
  readonly focused: boolean;
  readonly onToggleFocus: () => void;
}

/**
 * The user's own screen while the desktop shell sends it. Shows the captured track, because the published one arrives
 * late.
 */
export function OwnScreenTile({ focused, onToggleFocus }: OwnScreenTileProps) {
  const { formatMessage } = useAppIntl();
  const { isEncrypted } = useRoomState();
  const { hevcScreenShare } = useCallFeatures();
  const track = hevcScreenShare?.previewTrack;
  return (
    <ScreenFrame
      picture={(onElement) => track && <CapturedVideo track={track} onElement={onElement} />}
      nameplate={
        <span className={NAMEPLATE}>
          <MonitorUp className="size-3.5! stroke-2" />
          <span className="truncate">{formatMessage(MESSAGES.yourScreenHevc)}</span>
        </span>
      }
      details={{
        track: undefined,
        encrypted: isEncrypted,
        participantName: formatMessage(MESSAGES.yourScreenLower),
        nativeHevcStatus: hevcScreenShare?.status,
      }}
      focused={focused}
      onToggleFocus={onToggleFocus}
    />
  );
}

interface CapturedVideoProps {
  readonly track: MediaStreamTrack;
  readonly onElement: (video: HTMLVideoElement | null) => void;
}

function CapturedVideo({ track, onElement }: CapturedVideoProps) {
  const show = useCallback(
    (video: HTMLVideoElement) => {
      onElement(video);
      video.srcObject = new MediaStream([track]);
      video.play().catch((error: unknown) => console.warn('failed to play local H.265 capture preview', error));
      return () => {
        onElement(null);
        video.srcObject = null;
      };
    },
    [track, onElement],
  );
  return <video ref={show} muted autoPlay playsInline className="absolute inset-0 size-full object-contain" />;
}
