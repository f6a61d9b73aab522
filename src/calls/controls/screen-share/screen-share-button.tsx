import { Track } from 'livekit-client';
import { ChartNoAxesColumn, MonitorUp, ScreenShareOff, SlidersHorizontal, SwitchCamera, VolumeX } from 'lucide-react';
import { useEffect, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useCallFeatures } from '../../context.ts';
import { useMediaRoom, useOwnParticipant, useRoomState } from '../../rooms/room-state.ts';
import { ScreenShareDiagnosticsDialog } from '../../sharing/diagnostics-dialog.tsx';
import { installH264Preference } from '../../sharing/h264-preference.ts';
import { ScreenShareQualityDialog } from '../../sharing/quality-dialog.tsx';
import { useScreenShare } from './use-screen-share.tsx';

const MESSAGES = messageDescriptorMap({
  share: { id: 'callControls.shareScreen', defaultMessage: 'Share screen' },
  options: { id: 'callControls.shareOptions', defaultMessage: 'Screen share options' },
  optionsNoAudio: {
    id: 'callControls.shareOptionsNoAudio',
    defaultMessage: 'Screen share options (audio not captured)',
  },
  quality: { id: 'callControls.quality', defaultMessage: 'Screen share quality' },
  details: { id: 'callControls.streamDetails', defaultMessage: 'Stream details' },
  change: { id: 'callControls.switchShare', defaultMessage: 'Switch screen or audio' },
  stop: { id: 'callControls.stopSharing', defaultMessage: 'Stop sharing' },
  you: { id: 'callControls.you', defaultMessage: 'you' },
});

const canCapture = () => typeof navigator.mediaDevices?.getDisplayMedia === 'function';

interface ScreenShareButtonProps {
  readonly className?: string | undefined;
}

/** Nothing where the browser can't capture a screen, as on most phones. */
export const ScreenShareButton = (props: ScreenShareButtonProps) => canCapture() && <ShareControl {...props} />;

function ShareControl({ className }: ScreenShareButtonProps) {
  const { formatMessage } = useAppIntl();
  const { localParticipant } = useMediaRoom();
  const own = useOwnParticipant();
  const { isEncrypted } = useRoomState();
  const { hevcScreenShare: hevc } = useCallFeatures();
  const share = useScreenShare();
  const [asks, setAsks] = useState<'quality' | 'details'>();
  useEffect(
    () => installH264Preference(localParticipant, { endToEndEncrypted: isEncrypted }),
    [localParticipant, isEncrypted],
  );

  const ownTrack = (source: Track.Source) => own?.tracks.find((track) => track.source === source);
  const video = ownTrack(Track.Source.ScreenShare);
  const audio = ownTrack(Track.Source.ScreenShareAudio);
  const isShell = hevc?.active === true;
  const isSharing = isShell || own?.hasScreenShare === true;
  const isSilent = isSharing && !isShell && !audio;
  const close = () => setAsks(undefined);
  const icon = share.busy ? <Spinner /> : <MonitorUp />;
  return (
    <>
      {isSharing ? (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton
              label={formatMessage(isSilent ? MESSAGES.optionsNoAudio : MESSAGES.options)}
              disabled={share.busy}
              className={cn('bg-primary! text-primary-foreground!', className)}
            >
              {icon}
              {isSilent && !share.busy && <VolumeX className="absolute end-0.5 bottom-0.5 size-3! stroke-2" />}
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem onSelect={() => setAsks('quality')}>
              <SlidersHorizontal />
              {formatMessage(MESSAGES.quality)}
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => setAsks('details')}>
              <ChartNoAxesColumn />
              {formatMessage(MESSAGES.details)}
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => void share.change()}>
              <SwitchCamera />
              {formatMessage(MESSAGES.change)}
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem destructive onSelect={() => void share.stop()}>
              <ScreenShareOff />
              {formatMessage(MESSAGES.stop)}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      ) : (
        <IconButton
          label={formatMessage(MESSAGES.share)}
          disabled={share.busy}
          className={className}
          onClick={() => setAsks('quality')}
        >
          {icon}
        </IconButton>
      )}
      <MountWhenOpened open={asks === 'quality'}>
        <ScreenShareQualityDialog
          open={asks === 'quality'}
          active={isSharing}
          participant={localParticipant}
          endToEndEncrypted={isEncrypted}
          customHevcAvailable={hevc?.capability?.available === true}
          nativeHevcStatus={hevc?.status}
          onOpenChange={close}
          onConfirm={(quality) => void share.apply(quality)}
        />
      </MountWhenOpened>
      <MountWhenOpened open={asks === 'details'}>
        <ScreenShareDiagnosticsDialog
          open={asks === 'details'}
          track={video?.track}
          audioTrack={audio?.track}
          encrypted={isShell || video?.publication.isEncrypted === true}
          participantName={formatMessage(MESSAGES.you)}
          nativeHevcStatus={isShell ? hevc.status : undefined}
          onOpenChange={close}
        />
      </MountWhenOpened>
    </>
  );
}
