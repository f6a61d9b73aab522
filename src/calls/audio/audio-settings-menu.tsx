import { Mic, AudioLines, Video, Volume2 } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import { canChooseAudioOutput } from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { RecordingMenuSection } from '../recorder/recording-menu-section.tsx';
import { DeviceMenuSection, SystemDeviceSection } from './menu/device-section.tsx';
import { ParticipantsSection } from './menu/participants-section.tsx';
import { ProcessingSection } from './menu/processing-section.tsx';
import { RouteSection } from './menu/route-section.tsx';

const TEXTS = messageDescriptorMap({
  title: { id: 'voiceBar.audioSettings', defaultMessage: 'Audio settings' },
  microphone: { id: 'voiceBar.microphone', defaultMessage: 'Microphone' },
  speaker: { id: 'voiceBar.speaker', defaultMessage: 'Speaker' },
  camera: { id: 'voiceBar.camera', defaultMessage: 'Camera' },
});

/** Any section can be missing, and its line with it. */
const LINES_BETWEEN = '[&>.menu-line+.menu-line]:hidden [&>.menu-line:first-child]:hidden';

export interface AudioSettingsMenuProps {
  /** Of the button that opens it. */
  readonly className?: string | undefined;
}

/** Devices, sound processing, recording and how loud everybody is. */
export function AudioSettingsMenu({ className }: AudioSettingsMenuProps) {
  const { formatMessage } = useAppIntl();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton label={formatMessage(TEXTS.title)} className={className}>
          <AudioLines aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-h-[min(70vh,var(--available-height))] w-72">
        <div role="presentation" className={LINES_BETWEEN} onKeyDown={keepKeys}>
          {isAndroid() ? <RouteSection /> : <SoundDevices />}
          <DeviceMenuSection kind="videoinput" label={formatMessage(TEXTS.camera)} icon={<Video aria-hidden />} />
          <ProcessingSection />
          <RecordingMenuSection />
          <ParticipantsSection />
        </div>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** Sliders stand among the rows: Tab leads to them, and the menu has no part in what is pressed there. */
function keepKeys(event: KeyboardEvent): void {
  const isRow = event.target instanceof Element && event.target.closest('[role^="menuitem"]') !== null;
  if (event.key === 'Tab' || !isRow) event.stopPropagation();
}

function SoundDevices() {
  const { formatMessage } = useAppIntl();
  const speaker = { label: formatMessage(TEXTS.speaker), icon: <Volume2 aria-hidden /> };
  return (
    <>
      <DeviceMenuSection kind="audioinput" label={formatMessage(TEXTS.microphone)} icon={<Mic aria-hidden />} />
      <DropdownMenuSeparator />
      {canChooseAudioOutput() ? (
        <DeviceMenuSection kind="audiooutput" {...speaker} />
      ) : (
        <SystemDeviceSection {...speaker} />
      )}
      <DropdownMenuSeparator />
    </>
  );
}
