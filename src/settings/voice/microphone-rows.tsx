import { useEffect, useRef, useState } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import { getDesktopMicAccess, openDesktopMicSettings } from '#src/core/desktop/desktop-access.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { SYSTEM_DEFAULT, useSoundDevice } from './sound-devices.ts';
import { testMicrophone } from './test-microphone.ts';

const TEXTS = messageDescriptorMap({
  microphone: { id: 'voiceDeviceSettings.microphone', defaultMessage: 'Microphone' },
  testMic: { id: 'voiceDeviceSettings.testMic', defaultMessage: 'Test mic' },
  stop: { id: 'voiceDeviceSettings.stop', defaultMessage: 'Stop' },
  speakHint: { id: 'voiceDeviceSettings.speakHint', defaultMessage: 'Speak and the meter should move.' },
  openSettings: { id: 'voiceDeviceSettings.openMicSettings', defaultMessage: 'Open microphone settings' },
});
const TROUBLES = messageDescriptorMap({
  blockedBySystem: {
    id: 'voiceDeviceSettings.osMicBlocked',
    defaultMessage: 'Microphone access is turned off for apps in your system settings.',
  },
  denied: {
    id: 'voiceDeviceSettings.micDenied',
    defaultMessage: 'Microphone access denied. Allow it in your browser to test.',
  },
  failed: { id: 'voiceDeviceSettings.micFailed', defaultMessage: 'Could not access the microphone.' },
});
type Trouble = keyof typeof TROUBLES;

/** Selects the microphone, and tests it. */
export function MicrophoneRows() {
  const { formatMessage } = useAppIntl();
  const { chosen, choose, options, refresh } = useSoundDevice('microphone');
  const { isTesting, lit, trouble, start, stop } = useMicrophoneTest(refresh);
  const title = formatMessage(TEXTS.microphone);
  const change = (id: string) => {
    choose(id);
    if (isTesting) start(id);
  };
  return (
    <div>
      {!isAndroid() && <SelectRow stack label={title} value={chosen} options={options} onValueChange={change} />}
      <SettingsRow className={isAndroid() ? '' : 'pt-0'}>
        <div className="grid flex-1 gap-2">
          {isAndroid() && <span className="font-medium">{title}</span>}
          <div className="flex items-center gap-3">
            <Button size="small" onClick={isTesting ? stop : () => start(chosen)}>
              {formatMessage(isTesting ? TEXTS.stop : TEXTS.testMic)}
            </Button>
            <LevelMeter label={title} lit={lit} />
          </div>
          {trouble && <ErrorLine>{formatMessage(TROUBLES[trouble])}</ErrorLine>}
          <div role="status" className="text-sm text-muted-foreground empty:hidden">
            {!trouble && isTesting && formatMessage(TEXTS.speakHint)}
          </div>
          {trouble === 'blockedBySystem' && (
            <Button
              variant="outline"
              size="small"
              className="justify-self-start"
              onClick={() => void openDesktopMicSettings()}
            >
              {formatMessage(TEXTS.openSettings)}
            </Button>
          )}
        </div>
      </SettingsRow>
    </div>
  );
}

const SEGMENTS = 16;
const TOO_LOUD_FROM = 13;

interface LevelMeterProps {
  readonly label: string;
  /** The number of lit segments. */
  readonly lit: number;
}

const LevelMeter = ({ label, lit }: LevelMeterProps) => (
  <span
    role="meter"
    aria-label={label}
    aria-valuemax={SEGMENTS}
    aria-valuemin={0}
    aria-valuenow={lit}
    className="flex h-3 flex-1 gap-0.5"
  >
    {Array.from({ length: SEGMENTS }, (_, index) => (
      <span key={index} className={`flex-1 rounded-xs ${segmentColor(index, lit)}`} />
    ))}
  </span>
);

function segmentColor(index: number, lit: number): string {
  if (index >= lit) return 'bg-wash-2';
  return index < TOO_LOUD_FROM ? 'bg-success' : 'bg-destructive';
}

function useMicrophoneTest(onOpen: () => void) {
  const [isTesting, setIsTesting] = useState(false);
  const [lit, setLit] = useState(0);
  const [trouble, setTrouble] = useState<Trouble>();
  const running = useRef<AbortController>(undefined);

  useEffect(() => {
    let isWanted = true;
    void isBlockedBySystem().then((isBlocked) => isWanted && isBlocked && setTrouble('blockedBySystem'));
    return () => {
      isWanted = false;
      running.current?.abort();
    };
  }, []);

  const stop = () => {
    running.current?.abort();
    setIsTesting(false);
    setLit(0);
  };
  const start = async (id: string) => {
    stop();
    const test = new AbortController();
    const { signal } = test;
    running.current = test;
    setTrouble(undefined);
    setIsTesting(true);
    try {
      const deviceId = id === SYSTEM_DEFAULT ? undefined : id;
      await testMicrophone({ deviceId, signal, onOpen, onLevel: (level) => setLit(Math.ceil(level * SEGMENTS)) });
    } catch (error) {
      const found = await troubleOf(error);
      if (signal.aborted) return;
      stop();
      setTrouble(found);
    }
  };
  return { isTesting, lit, trouble, stop, start: (id: string) => void start(id) };
}

async function troubleOf(error: unknown): Promise<Trouble> {
  if (!(error instanceof Error && error.name === 'NotAllowedError')) return 'failed';
  return (await isBlockedBySystem()) ? 'blockedBySystem' : 'denied';
}

const isBlockedBySystem = async (): Promise<boolean> => /^(?:denied|restricted)$/.test(await getDesktopMicAccess());
