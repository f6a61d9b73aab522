import { Track } from 'livekit-client';
import { createContext, useContext, useEffect, useState, type ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFullscreenElement } from '#src/shell/gestures/use-fullscreen-element.ts';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { PortalContainerContext } from '#src/shell/ui/overlays/portal-container.ts';
import { useCallFeatures } from '../../context.ts';
import { useMediaRoom, useOwnParticipant, useRoomState } from '../../rooms/room-state.ts';
import { ScreenShareDiagnosticsDialog } from '../../sharing/diagnostics-dialog.tsx';
import { installH264Preference } from '../../sharing/h264-preference.ts';
import { ScreenShareQualityDialog } from '../../sharing/quality-dialog.tsx';
import { type ScreenShare, useScreenShare } from './use-screen-share.tsx';

const YOU = messageDescriptor({ id: 'callControls.you', defaultMessage: 'you' });

type Question = 'quality' | 'details';

interface OwnScreen extends Pick<ScreenShare, 'busy' | 'change' | 'stop'> {
  readonly isSharing: boolean;
  /** The screen is shared without its sound. */
  readonly isSilent: boolean;
  /** Opens a dialog. */
  readonly ask: (question: Question) => void;
}

const OwnScreenContext = createContext<OwnScreen | undefined>(undefined);

export function useOwnScreen(): OwnScreen {
  const screen = useContext(OwnScreenContext);
  if (!screen) throw new Error('useOwnScreen must be used inside a call');
  return screen;
}

/**
 * Holds the dialogs for sharing one's screen. They can't be part of the buttons, which are mounted anew whenever the
 * stage changes.
 */
export function OwnScreenProvider({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const { localParticipant } = useMediaRoom();
  const own = useOwnParticipant();
  const { isEncrypted } = useRoomState();
  const { hevcScreenShare: hevc } = useCallFeatures();
  const { apply, ...share } = useScreenShare();
  const [asks, setAsks] = useState<Question>();
  const fullscreenElement = useFullscreenElement();
  useEffect(
    () => installH264Preference(localParticipant, { endToEndEncrypted: isEncrypted }),
    [localParticipant, isEncrypted],
  );

  const ownTrack = (source: Track.Source) => own?.tracks.find((track) => track.source === source);
  const video = ownTrack(Track.Source.ScreenShare);
  const audio = ownTrack(Track.Source.ScreenShareAudio);
  const isShell = hevc?.active === true;
  const isSharing = isShell || own?.hasScreenShare === true;
  const close = () => setAsks(undefined);
  return (
    <OwnScreenContext value={{ ...share, isSharing, isSilent: isSharing && !isShell && !audio, ask: setAsks }}>
      {children}
      <PortalContainerContext value={fullscreenElement}>
        <MountWhenOpened open={asks === 'quality'}>
          <ScreenShareQualityDialog
            open={asks === 'quality'}
            active={isSharing}
            participant={localParticipant}
            endToEndEncrypted={isEncrypted}
            customHevcAvailable={hevc?.capability?.available === true}
            nativeHevcStatus={hevc?.status}
            onOpenChange={close}
            onConfirm={(quality) => void apply(quality)}
          />
        </MountWhenOpened>
        <MountWhenOpened open={asks === 'details'}>
          <ScreenShareDiagnosticsDialog
            open={asks === 'details'}
            track={video?.track}
            audioTrack={audio?.track}
            encrypted={isShell || video?.publication.isEncrypted === true}
            participantName={formatMessage(YOU)}
            nativeHevcStatus={isShell ? hevc.status : undefined}
            onOpenChange={close}
          />
        </MountWhenOpened>
      </PortalContainerContext>
    </OwnScreenContext>
  );
}
