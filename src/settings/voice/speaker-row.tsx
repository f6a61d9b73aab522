import { useEffect, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SYSTEM_DEFAULT, useSoundDevice } from './sound-devices.ts';
import { testSpeaker } from './test-speaker.ts';

const TEXTS = messageDescriptorMap({
  speaker: { id: 'voiceDeviceSettings.speaker', defaultMessage: 'Speaker' },
  test: { id: 'voiceDeviceSettings.test', defaultMessage: 'Test' },
  playing: { id: 'voiceDeviceSettings.playing', defaultMessage: 'Playing…' },
});

/** The speaker for calls. */
export function SpeakerRow() {
  const { formatMessage } = useAppIntl();
  const { chosen, choose, options } = useSoundDevice('speaker');
  const [isPlaying, setIsPlaying] = useState(false);
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  const play = async () => {
    setIsPlaying(true);
    running.current = new AbortController();
    try {
      await testSpeaker(chosen === SYSTEM_DEFAULT ? undefined : chosen, running.current.signal);
    } catch (error) {
      console.warn('failed to play the test tone', error);
    }
    setIsPlaying(false);
  };
  return (
    <SelectRow stack label={formatMessage(TEXTS.speaker)} value={chosen} options={options} onValueChange={choose}>
      <Button size="small" className="flex-none!" disabled={isPlaying} onClick={() => void play()}>
        {formatMessage(isPlaying ? TEXTS.playing : TEXTS.test)}
      </Button>
    </SelectRow>
  );
}
