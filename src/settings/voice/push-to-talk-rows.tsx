import { useEffect, useId, useState } from 'react';
import {
  configurePushToTalk,
  onPushToTalkStatus,
  openPushToTalkSystemSettings,
  readPushToTalkSettings,
  savePushToTalkSettings,
  usePushToTalkSettings,
  type PushToTalkSettings,
} from '#src/calls/controls/push-to-talk.ts';
import type { PushToTalkStatus } from '#src/core/desktop/types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useKeyCapture } from './use-key-capture.ts';

const TEXTS = messageDescriptorMap({
  title: { id: 'voiceDeviceSettings.pushToTalk', defaultMessage: 'Push to talk' },
  enable: { id: 'voiceDeviceSettings.enablePushToTalk', defaultMessage: 'Enable push to talk' },
  opening: {
    id: 'voiceDeviceSettings.openingShortcutSettings',
    defaultMessage: 'Opening system shortcut settings…',
  },
  openingFailed: {
    id: 'voiceDeviceSettings.shortcutSettingsFailed',
    defaultMessage: 'Your desktop could not open its global-shortcut settings.',
  },
  pressKey: { id: 'voiceDeviceSettings.pressKey', defaultMessage: 'Press a key or shortcut…' },
  setSystemShortcut: { id: 'voiceDeviceSettings.setSystemShortcut', defaultMessage: 'Set system shortcut' },
  registering: { id: 'voiceDeviceSettings.registering', defaultMessage: 'Registering global shortcut…' },
  ready: { id: 'voiceDeviceSettings.readyGlobally', defaultMessage: 'Ready globally: {shortcut}' },
  readyPortal: {
    id: 'voiceDeviceSettings.readyGloballyPortal',
    defaultMessage: 'Ready globally: {shortcut} (managed by your desktop)',
  },
  help: {
    id: 'voiceDeviceSettings.pushToTalkHelp',
    defaultMessage:
      'Hold this shortcut to transmit; releasing it mutes immediately, even while OSTREL is in the background. Press Escape while recording to cancel.',
  },
  waylandHint: {
    id: 'voiceDeviceSettings.waylandHint',
    defaultMessage: "Wayland requires your desktop's Global Shortcuts portal for push to talk.",
  },
});

/** The key to hold for speaking. */
export function PushToTalkRows() {
  const { formatMessage } = useAppIntl();
  const switchId = useId();
  const settings = usePushToTalkSettings();
  const { enabled, binding } = settings;
  const { status, hasFailedToOpen, isOpening, openSystemSettings } = useShortcutStatus(settings);
  const [isCapturing, setIsCapturing] = useState(false);
  useKeyCapture(isCapturing, (next) => {
    setIsCapturing(false);
    if (next) savePushToTalkSettings({ enabled, binding: next });
  });
  // The desktop environment manages the shortcut, which can only be changed in its own settings.
  const isPortal = status?.backend === 'portal';
  const isSetBySystem = isPortal && status.supported;
  const shortcut = isPortal ? (status.bindingLabel ?? formatMessage(TEXTS.setSystemShortcut)) : binding.label;
  return (
    <div>
      <SettingsRow label={formatMessage(TEXTS.title)} controlId={switchId}>
        <Switch
          id={switchId}
          aria-label={formatMessage(TEXTS.enable)}
          checked={enabled}
          onCheckedChange={(isOn) => savePushToTalkSettings({ enabled: isOn, binding })}
        />
      </SettingsRow>
      <SettingsRow className="pt-0">
        <div className="grid flex-1 gap-2">
          <Button
            data-takes-keys={isCapturing ? '' : undefined}
            className="justify-self-start"
            disabled={isPortal && status.settingsAvailable === false}
            onBlur={() => setIsCapturing(false)}
            onClick={() => (isSetBySystem ? void openSystemSettings() : setIsCapturing(true))}
          >
            {isOpening ? formatMessage(TEXTS.opening) : isCapturing ? formatMessage(TEXTS.pressKey) : shortcut}
          </Button>
          <div role="status" className="text-sm text-muted-foreground">
            <StatusLine settings={settings} status={status} />
            {isSetBySystem && <p>{status.settingsHint ?? formatMessage(TEXTS.waylandHint)}</p>}
          </div>
          {hasFailedToOpen && <ErrorLine>{formatMessage(TEXTS.openingFailed)}</ErrorLine>}
        </div>
      </SettingsRow>
    </div>
  );
}

interface StatusLineProps {
  readonly settings: PushToTalkSettings;
  readonly status: PushToTalkStatus | undefined;
}

function StatusLine({ settings: { enabled, binding }, status }: StatusLineProps) {
  const { formatMessage } = useAppIntl();
  if (!enabled) return <p>{formatMessage(TEXTS.help)}</p>;
  if (!status) return <p>{formatMessage(TEXTS.registering)}</p>;
  if (status.supported) {
    const message = status.backend === 'portal' ? TEXTS.readyPortal : TEXTS.ready;
    return <p>{formatMessage(message, { shortcut: status.bindingLabel ?? binding.label })}</p>;
  }
  return status.reason ? <ErrorLine role={undefined}>{status.reason}</ErrorLine> : <p>{formatMessage(TEXTS.help)}</p>;
}

/** Registers the shortcut, and tracks its status in the desktop shell. */
function useShortcutStatus(settings: PushToTalkSettings) {
  const [answer, setAnswer] = useState<{ readonly to: PushToTalkSettings; readonly status: PushToTalkStatus }>();
  const [isOpening, setIsOpening] = useState(false);
  const [hasFailedToOpen, setHasFailedToOpen] = useState(false);
  useEffect(() => {
    let isWanted = true;
    void configurePushToTalk(settings.enabled ? settings.binding : null).then(
      (status) => isWanted && setAnswer({ to: settings, status }),
    );
    return () => {
      isWanted = false;
    };
  }, [settings]);
  useEffect(
    () =>
      onPushToTalkStatus((status) => {
        setAnswer({ to: readPushToTalkSettings(), status });
        setHasFailedToOpen(false);
      }),
    [],
  );
  const openSystemSettings = async () => {
    setHasFailedToOpen(false);
    setIsOpening(true);
    setHasFailedToOpen(!(await openPushToTalkSystemSettings()));
    setIsOpening(false);
  };
  return {
    status: answer?.to === settings ? answer.status : undefined,
    isOpening,
    hasFailedToOpen,
    openSystemSettings,
  };
}
