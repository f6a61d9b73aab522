import { Info, Maximize, Minimize } from 'lucide-react';
import { type ComponentProps, type CSSProperties, type ReactNode, useState } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFullscreen } from '#src/media/video/use-fullscreen.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { PortalContainerContext, usePortalContainer } from '#src/shell/ui/overlays/portal-container.ts';
import { VoiceUserContextMenu } from '../../people/voice-user-menu.tsx';
import { RecordingIndicator } from '../../recorder/recording-indicator.tsx';
import { ScreenShareDiagnosticsDialog } from '../../sharing/diagnostics-dialog.tsx';
import { CallControlsBar } from '../call-controls-bar.tsx';
import { useSelfHidingControls } from '../fullscreen/use-self-hiding-controls.ts';
import { FULLSCREEN_CONTROLS } from '../fullscreen/watch-activity.ts';
import type { ParticipantIdentity } from '../people/use-participant-identity.ts';
import { FocusToggleButton, TileButton, TileCorner, TileFoot } from './tile-parts.tsx';

const MESSAGES = messageDescriptorMap({
  showDetails: { id: 'callStage.showDetails', defaultMessage: 'Show stream details' },
  viewFullscreen: { id: 'callStage.viewFullscreen', defaultMessage: 'View stream fullscreen' },
  exitFullscreen: { id: 'callStage.exitFullscreen', defaultMessage: 'Exit fullscreen' },
});

const isFullscreenSupported = () =>
  !isAndroid() && document.fullscreenEnabled !== false && 'requestFullscreen' in Element.prototype;

export interface ScreenFrameProps {
  /** Renders the video, and passes its element to `onElement`. */
  readonly picture: (onElement: (video: HTMLVideoElement | null) => void) => ReactNode;
  readonly nameplate: ReactNode;
  /** An additional button, in the corner opposite the others. */
  readonly action?: ReactNode;
  /** The person whose menu the frame opens. */
  readonly owner?: ParticipantIdentity | undefined;
  readonly details: Pick<
    ComponentProps<typeof ScreenShareDiagnosticsDialog>,
    'track' | 'encrypted' | 'participantName' | 'nativeHevcStatus'
  >;
  readonly focused: boolean;
  readonly onToggleFocus: () => void;
}

/** A shared screen. In full screen it shows the call's controls, and all menus open inside it. */
export function ScreenFrame({ picture, nameplate, action, owner, details, focused, onToggleFocus }: ScreenFrameProps) {
  const { formatMessage } = useAppIntl();
  const [box, setBox] = useState<HTMLElement | null>(null);
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  const [hasDetails, setHasDetails] = useState(false);
  const { isFullscreen, toggle } = useFullscreen(box, video);
  const outerContainer = usePortalContainer();
  const hasControls = useSelfHidingControls(box, isFullscreen);
  const toggleFullscreen = () =>
    toggle().catch((error: unknown) => console.warn('failed to change screen-share fullscreen', error));

  const frame = (
    <div
      ref={setBox}
      className={cn('group/tile relative size-full overflow-hidden bg-black', !isFullscreen && 'rounded-lg')}
      style={
        hasControls ? ({ '--controls-room': 'calc(4rem + env(safe-area-inset-bottom))' } as CSSProperties) : undefined
      }
    >
      {picture(setVideo)}
      {action && <TileCorner at="left">{action}</TileCorner>}
      <TileCorner at="right">
        <TileButton label={formatMessage(MESSAGES.showDetails)} onClick={() => setHasDetails(true)}>
          <Info />
        </TileButton>
        {isFullscreenSupported() && (
          <TileButton
            label={formatMessage(isFullscreen ? MESSAGES.exitFullscreen : MESSAGES.viewFullscreen)}
            onClick={() => void toggleFullscreen()}
          >
            {isFullscreen ? <Minimize /> : <Maximize />}
          </TileButton>
        )}
        {!isFullscreen && <FocusToggleButton focused={focused} onClick={onToggleFocus} />}
      </TileCorner>
      <TileFoot>{nameplate}</TileFoot>
      {isFullscreen && (
        <RecordingIndicator className="absolute! inset-x-0 top-[calc(0.5rem+env(safe-area-inset-top))] mx-auto w-fit bg-popover!" />
      )}
      {isFullscreen && (
        <div
          {...{ [FULLSCREEN_CONTROLS]: '' }}
          className={cn(
            'absolute inset-x-0 bottom-0 flex justify-center p-3 pb-[calc(0.75rem+env(safe-area-inset-bottom))] transition-[opacity,translate]',
            !hasControls && 'pointer-events-none translate-y-4 opacity-0',
          )}
        >
          <CallControlsBar isFloating />
        </div>
      )}
      <MountWhenOpened open={hasDetails}>
        <ScreenShareDiagnosticsDialog open={hasDetails} onOpenChange={setHasDetails} {...details} />
      </MountWhenOpened>
    </div>
  );
  return (
    <PortalContainerContext value={isFullscreen ? box : outerContainer}>
      {owner ? (
        <VoiceUserContextMenu
          pubkey={owner.pubkey}
          displayName={owner.displayName}
          verified={owner.verified}
          volumeTarget="screenShare"
        >
          {frame}
        </VoiceUserContextMenu>
      ) : (
        frame
      )}
    </PortalContainerContext>
  );
}
