import { Mic, AudioLines, Video, Volume2 } from 'lucide-react';
import { isAndroid } from '#src/core/config/platform.ts';
import { canChooseAudioOutput } from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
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

export interface AudioSettingsMenuProps {
  /** Class of the button that opens the menu. */
  readonly className?: string | undefined;
}

/** Devices, audio processing, recording, and the volume of each participant. */
export function AudioSettingsMenu({ className }: AudioSettingsMenuProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Popover modal>
      <PopoverTrigger asChild>
        <IconButton label={formatMessage(TEXTS.title)} className={className}>
          <AudioLines aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label={formatMessage(TEXTS.title)}
        className="max-h-[min(70vh,var(--available-height))] w-72 divide-y divide-line"
        onOpenAutoFocus={focusWhole}
      >
        {isAndroid() ? <RouteSection /> : <SoundDevices />}
        <DeviceMenuSection kind="videoinput" label={formatMessage(TEXTS.camera)} icon={<Video aria-hidden />} />
        <ProcessingSection />
        <RecordingMenuSection />
        <ParticipantsSection />
      </PopoverContent>
    </Popover>
  );
}

/** The list of devices, which comes first, is still loading. */
function focusWhole(event: Event): void {
  event.preventDefault();
  (event.currentTarget as HTMLElement).focus();
}

function SoundDevices() {
  const { formatMessage } = useAppIntl();
  const speaker = { label: formatMessage(TEXTS.speaker), icon: <Volume2 aria-hidden /> };
  return (
    <>
      <DeviceMenuSection kind="audioinput" label={formatMessage(TEXTS.microphone)} icon={<Mic aria-hidden />} />
      {canChooseAudioOutput() ? (
        <DeviceMenuSection kind="audiooutput" {...speaker} />
      ) : (
        <SystemDeviceSection {...speaker} />
      )}
    </>
  );
}
