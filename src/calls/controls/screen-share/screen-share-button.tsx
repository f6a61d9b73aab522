import { ChartNoAxesColumn, MonitorUp, ScreenShareOff, SlidersHorizontal, SwitchCamera, VolumeX } from 'lucide-react';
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
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useOwnScreen } from './own-screen-provider.tsx';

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
});

const canCapture = () => typeof navigator.mediaDevices?.getDisplayMedia === 'function';

interface ScreenShareButtonProps {
  readonly className?: string | undefined;
}

/** Renders nothing if the browser can't capture a screen, as on most phones. */
export const ScreenShareButton = (props: ScreenShareButtonProps) => canCapture() && <ShareControl {...props} />;

function ShareControl({ className }: ScreenShareButtonProps) {
  const { formatMessage } = useAppIntl();
  const { ask, busy, change, isSharing, isSilent, stop } = useOwnScreen();
  const icon = busy ? <Spinner /> : <MonitorUp />;
  return isSharing ? (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          label={formatMessage(isSilent ? MESSAGES.optionsNoAudio : MESSAGES.options)}
          disabled={busy}
          className={cn('bg-primary! text-primary-foreground!', className)}
        >
          {icon}
          {isSilent && !busy && <VolumeX className="absolute end-0.5 bottom-0.5 size-3! stroke-2" />}
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem onSelect={() => ask('quality')}>
          <SlidersHorizontal />
          {formatMessage(MESSAGES.quality)}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => ask('details')}>
          <ChartNoAxesColumn />
          {formatMessage(MESSAGES.details)}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => void change()}>
          <SwitchCamera />
          {formatMessage(MESSAGES.change)}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem destructive onSelect={() => void stop()}>
          <ScreenShareOff />
          {formatMessage(MESSAGES.stop)}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  ) : (
    <IconButton
      label={formatMessage(MESSAGES.share)}
      disabled={busy}
      className={className}
      onClick={() => ask('quality')}
    >
      {icon}
    </IconButton>
  );
}
