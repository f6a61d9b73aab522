import { useState } from 'react';
import { useDeviceQuery } from '#src/calls/audio/use-device-query.ts';
import { deviceLabel, preferredMicId, preferredSpeakerId, setPreferredDevice } from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { SelectOption } from '#src/shell/ui/settings/select-row.tsx';

const TEXTS = messageDescriptorMap({
  systemDefault: { id: 'voiceDeviceSettings.systemDefault', defaultMessage: 'System default' },
  fallback: {
    id: 'voiceDeviceSettings.deviceFallback',
    defaultMessage: '{kind, select, microphone {Microphone} other {Speaker}} {number}',
  },
});

export const SYSTEM_DEFAULT = 'default';

const KINDS = {
  microphone: { kind: 'audioinput', preferredId: preferredMicId },
  speaker: { kind: 'audiooutput', preferredId: preferredSpeakerId },
} as const;

/** The microphone or speaker for calls, and the available ones. Doesn't ask for permission to list them. */
export function useSoundDevice(name: keyof typeof KINDS) {
  const { formatMessage } = useAppIntl();
  const { kind, preferredId } = KINDS[name];
  const [chosen, setChosen] = useState(() => preferredId() ?? SYSTEM_DEFAULT);
  const { data: devices = [], refetch } = useDeviceQuery('all', () => navigator.mediaDevices.enumerateDevices());
  const options: SelectOption<string>[] = devices
    .filter((device) => device.kind === kind && device.deviceId !== '' && device.deviceId !== SYSTEM_DEFAULT)
    .map((device, index) => ({
      value: device.deviceId,
      label: deviceLabel(device, formatMessage(TEXTS.fallback, { kind: name, number: index + 1 })),
    }));
  // While the chosen device is unplugged, calls use the system's default.
  const isGone = options.length > 0 && !options.some(({ value }) => value === chosen);
  const choose = (id: string) => {
    setPreferredDevice(kind, id);
    setChosen(id);
  };
  return {
    chosen: isGone ? SYSTEM_DEFAULT : chosen,
    choose,
    options: [{ value: SYSTEM_DEFAULT, label: formatMessage(TEXTS.systemDefault) }, ...options],
    /** Browsers only reveal the names of devices once the microphone has been allowed. */
    refresh: () => void refetch(),
  };
}
