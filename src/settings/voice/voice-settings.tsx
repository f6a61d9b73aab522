import { useState } from 'react';
import { isRnnoiseSupported } from '#src/calls/audio/rnnoise.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import {
  canChooseAudioOutput,
  loadVoiceProcessing,
  saveVoiceProcessing,
  type VoiceProcessingSettings,
} from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { MicrophoneRows } from './microphone-rows.tsx';
import { PushToTalkRows } from './push-to-talk-rows.tsx';
import { SpeakerRow } from './speaker-row.tsx';
import { VoiceServerRow } from './voice-server-row.tsx';

const TITLES = messageDescriptorMap({
  devices: { id: 'voiceSettings.devices', defaultMessage: 'Devices' },
  processing: { id: 'voiceSettings.micProcessing', defaultMessage: 'Microphone processing' },
  processingFooter: {
    id: 'voiceSettings.micProcessingFooter',
    defaultMessage: 'Changes apply to your next call.',
  },
});

type ProcessingName = keyof VoiceProcessingSettings;

const PROCESSING = messageDescriptorMap<ProcessingName>({
  rnnoise: { id: 'voiceSettings.noiseCancellation', defaultMessage: 'Noise cancellation' },
  noiseSuppression: { id: 'voiceSettings.noiseSuppression', defaultMessage: 'Noise suppression' },
  echoCancellation: { id: 'voiceSettings.echoCancellation', defaultMessage: 'Echo cancellation' },
  autoGainControl: { id: 'voiceSettings.autoGain', defaultMessage: 'Auto gain control' },
});
const DESCRIPTIONS = messageDescriptorMap<ProcessingName>({
  rnnoise: {
    id: 'voiceSettings.noiseCancellationDescription',
    defaultMessage: 'Filters out keyboards, fans and chatter (RNNoise).',
  },
  noiseSuppression: {
    id: 'voiceSettings.noiseSuppressionDescription',
    defaultMessage: 'Filter out background hum and keyboard noise.',
  },
  echoCancellation: {
    id: 'voiceSettings.echoCancellationDescription',
    defaultMessage: 'Stop your speakers from echoing back into the mic.',
  },
  autoGainControl: {
    id: 'voiceSettings.autoGainDescription',
    defaultMessage: 'Even out your volume automatically.',
  },
});
const ORDER = ['rnnoise', 'noiseSuppression', 'echoCancellation', 'autoGainControl'] as const;

/** Audio settings for calls on this device. */
export function VoiceSettings() {
  const { formatMessage } = useAppIntl();
  const [processing, setProcessing] = useState(loadVoiceProcessing);
  const change = (name: ProcessingName, isOn: boolean) => {
    // The menu of a call may have changed another setting meanwhile.
    const next = { ...loadVoiceProcessing(), [name]: isOn };
    saveVoiceProcessing(next);
    setProcessing(next);
  };
  return (
    <>
      <SettingsSection id="voice" title={formatMessage(TITLES.devices)}>
        <MicrophoneRows />
        {!isAndroid() && canChooseAudioOutput() && <SpeakerRow />}
        {isDesktopShell() && <PushToTalkRows />}
        <VoiceServerRow />
      </SettingsSection>
      <SettingsSection title={formatMessage(TITLES.processing)} footer={formatMessage(TITLES.processingFooter)}>
        {ORDER.filter((name) => name !== 'rnnoise' || isRnnoiseSupported()).map((name) => (
          <SwitchRow
            key={name}
            label={formatMessage(PROCESSING[name])}
            description={formatMessage(DESCRIPTIONS[name])}
            checked={processing[name]}
            onCheckedChange={(isOn) => change(name, isOn)}
          />
        ))}
      </SettingsSection>
    </>
  );
}
