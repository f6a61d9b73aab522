import { useState } from 'react';
import { loadVoiceProcessing, type VoiceProcessingSettings } from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaRoom } from '../../rooms/room-state.ts';
import { isRnnoiseSupported } from '../rnnoise.ts';
import { changeVoiceProcessing } from '../voice-processing.ts';
import { MenuSection } from './menu-section.tsx';
import { MenuSwitch } from './menu-switch.tsx';

const TITLE = { id: 'voiceBar.processing', defaultMessage: 'Processing' };
const LABELS = messageDescriptorMap<keyof VoiceProcessingSettings>({
  rnnoise: { id: 'voiceBar.processing.noiseCancellation', defaultMessage: 'Noise cancellation' },
  noiseSuppression: { id: 'voiceBar.processing.noiseSuppression', defaultMessage: 'Noise suppression' },
  echoCancellation: { id: 'voiceBar.processing.echoCancellation', defaultMessage: 'Echo cancellation' },
  autoGainControl: { id: 'voiceBar.processing.autoGainControl', defaultMessage: 'Auto gain control' },
});
const ORDER = ['rnnoise', 'noiseSuppression', 'echoCancellation', 'autoGainControl'] as const;

/** Settings for processing the audio of the user's own microphone. */
export function ProcessingSection() {
  const { formatMessage } = useAppIntl();
  const room = useMediaRoom();
  const [settings, setSettings] = useState(loadVoiceProcessing);
  const change = (name: keyof VoiceProcessingSettings, isOn: boolean) => {
    setSettings({ ...settings, [name]: isOn });
    void changeVoiceProcessing(name, isOn, room);
  };
  return (
    <MenuSection label={formatMessage(TITLE)}>
      {ORDER.filter((name) => name !== 'rnnoise' || isRnnoiseSupported()).map((name) => (
        <MenuSwitch
          key={name}
          label={formatMessage(LABELS[name])}
          checked={settings[name]}
          onCheckedChange={(isOn) => change(name, isOn)}
        />
      ))}
    </MenuSection>
  );
}
