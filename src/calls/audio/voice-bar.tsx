import { ConnectionState } from 'livekit-client';
import { ChevronDown, ChevronUp, Signal } from 'lucide-react';
import { useContext, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { RejoiningContext, useCall } from '../context.ts';
import { CameraButton, LeaveCallButton, MicButton } from '../controls/call-buttons.tsx';
import { ScreenShareButton } from '../controls/screen-share/screen-share-button.tsx';
import { RecordingIndicator } from '../recorder/recording-indicator.tsx';
import { useRoomState } from '../rooms/room-state.ts';
import { AudioSettingsMenu } from './audio-settings-menu.tsx';

const TEXTS = messageDescriptorMap({
  reconnecting: { id: 'voiceBar.reconnecting', defaultMessage: 'Reconnecting…' },
  connecting: { id: 'voiceBar.connecting', defaultMessage: 'Connecting to voice…' },
  connected: { id: 'voiceBar.connected', defaultMessage: 'Voice connected' },
  hide: { id: 'voiceBar.hide', defaultMessage: 'Hide' },
  show: { id: 'voiceBar.show', defaultMessage: 'Show' },
  hideStage: { id: 'voiceBar.hideStage', defaultMessage: 'Hide call stage' },
  showStage: { id: 'voiceBar.showStage', defaultMessage: 'Show call stage' },
});

export interface VoiceBarProps {
  /** The name of the call. */
  readonly label?: ReactNode;
  /** Show the stage's button as an icon among the others. */
  readonly compact?: boolean;
}

/** The bar of a call, which can be shown in several positions. */
export function VoiceBar({ label, compact = false }: VoiceBarProps) {
  const { formatMessage } = useAppIntl();
  const { connection, participants } = useRoomState();
  const isRejoining = useContext(RejoiningContext);
  const isConnected = connection === ConnectionState.Connected;
  if (connection === ConnectionState.Reconnecting || (isRejoining && !isConnected)) {
    return (
      <WaitingRow text={formatMessage(TEXTS.reconnecting)}>
        <MicButton />
        <CameraButton />
        <LeaveCallButton />
      </WaitingRow>
    );
  }
  if (connection === ConnectionState.Connecting) return <WaitingRow text={formatMessage(TEXTS.connecting)} />;
  return (
    <div className="grid grid-cols-1 gap-1">
      <div className="flex min-h-8 items-center gap-2 text-sm">
        <Signal aria-hidden className="size-4 flex-none text-success" />
        <span className="min-w-0 flex-1 truncate">{label ?? formatMessage(TEXTS.connected)}</span>
        {!compact && <StageButton people={participants.length} />}
      </div>
      <RecordingIndicator className="justify-self-start" />
      <div className="flex items-center gap-1">
        <MicButton />
        <CameraButton />
        <ScreenShareButton />
        <AudioSettingsMenu />
        {compact && <StageButton />}
        <LeaveCallButton className="ms-auto" />
      </div>
    </div>
  );
}

const WaitingRow = ({ text, children }: { readonly text: string; readonly children?: ReactNode }) => (
  <div className="flex min-h-8 items-center gap-2 text-sm">
    <Spinner className="size-4 flex-none" />
    <span role="status" className="min-w-0 flex-1 truncate">
      {text}
    </span>
    {children}
  </div>
);

/** Shows the number of people if given, otherwise only an icon. */
function StageButton({ people }: { readonly people?: number }) {
  const { formatMessage } = useAppIntl();
  const { stageVisible, toggleStage } = useCall();
  const label = formatMessage(stageVisible ? TEXTS.hideStage : TEXTS.showStage);
  const Chevron = stageVisible ? ChevronUp : ChevronDown;
  if (people === undefined) {
    return (
      <IconButton label={label} aria-pressed={stageVisible} onClick={toggleStage}>
        <Chevron aria-hidden />
      </IconButton>
    );
  }
  return (
    <Button variant="ghost" size="small" aria-label={label} aria-pressed={stageVisible} onClick={toggleStage}>
      <span className="num">{people}</span>
      {formatMessage(stageVisible ? TEXTS.hide : TEXTS.show)}
    </Button>
  );
}
