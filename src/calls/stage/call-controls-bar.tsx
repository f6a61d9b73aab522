import { cn } from '#src/shell/ui/cn.ts';
import { AudioSettingsMenu } from '../audio/audio-settings-menu.tsx';
import {
  CameraButton,
  LeaveCallButton,
  MicButton,
  RaiseHandButton,
  ReactionsButton,
} from '../controls/call-buttons.tsx';
import { ScreenShareButton } from '../controls/screen-share/screen-share-button.tsx';

export interface CallControlsBarProps {
  /** Placed over a video, with a background of its own. */
  readonly isFloating?: boolean;
  /** For a call that fills the window. */
  readonly isLarge?: boolean;
}

export function CallControlsBar({ isFloating = false, isLarge = false }: CallControlsBarProps) {
  const size = isLarge ? 'size-11!' : undefined;
  return (
    <div
      className={cn(
        'flex items-center justify-center gap-1',
        isFloating && 'rounded-lg border border-line bg-popover p-1.5 shadow-lg',
      )}
    >
      <MicButton className={size} />
      <CameraButton className={size} />
      <ScreenShareButton className={size} />
      <RaiseHandButton className={size} />
      <ReactionsButton className={size} />
      <AudioSettingsMenu className={size} />
      <LeaveCallButton className={size} />
    </div>
  );
}
