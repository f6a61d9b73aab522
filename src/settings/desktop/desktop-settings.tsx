import { useContext, useState } from 'react';
import {
  getDesktopLaunchSettings,
  getDesktopLowMemoryMode,
  getDesktopWebUpdateChannel,
  relaunchDesktop,
  setDesktopLaunchSettings,
  setDesktopLowMemoryMode,
  setDesktopWebUpdateChannel,
} from '#src/core/desktop/desktop-settings.ts';
import { restartDesktopForWebUpdate } from '#src/core/desktop/desktop-window.ts';
import type { DesktopLaunchSettings } from '#src/core/desktop/types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { useShellSetting } from './use-shell-setting.ts';

const LAUNCH = messageDescriptorMap({
  onStartup: { id: 'desktopSettings.launchOnStartup', defaultMessage: 'Launch on startup' },
  onStartupDescription: {
    id: 'desktopSettings.launchOnStartupDescription',
    defaultMessage: 'Start OSTREL automatically when you log in to this computer.',
  },
  minimized: { id: 'desktopSettings.startMinimized', defaultMessage: 'Start minimized' },
  minimizedDescription: {
    id: 'desktopSettings.startMinimizedDescription',
    defaultMessage: 'When launched at login, start hidden in the tray instead of opening the window.',
  },
});

const UPDATES = messageDescriptorMap({
  label: { id: 'webUpdateSettings.label', defaultMessage: 'App updates' },
  description: {
    id: 'webUpdateSettings.description',
    defaultMessage:
      "{channel, select, release {Only stable releases. Changes made since the last release wait until the next one.} off {Keep this version. OSTREL won't update until you change this.} other {Every update as soon as it's published, including changes not yet in a release.}}",
  },
  restart: { id: 'webUpdateSettings.restart', defaultMessage: 'Restart to update' },
});

const CHANNELS = messageDescriptorMap({
  release: { id: 'webUpdateSettings.release', defaultMessage: 'Releases only' },
  latest: { id: 'webUpdateSettings.latest', defaultMessage: 'Every update' },
  off: { id: 'webUpdateSettings.off', defaultMessage: 'Off' },
});

const MEMORY = messageDescriptorMap({
  label: { id: 'lowMemorySettings.label', defaultMessage: 'Low memory mode' },
  description: {
    id: 'lowMemorySettings.description',
    defaultMessage: 'Uses less memory, but the app runs a little slower.',
  },
  restart: { id: 'lowMemorySettings.restart', defaultMessage: 'Takes effect when OSTREL restarts.' },
  restartNow: { id: 'lowMemorySettings.restartNow', defaultMessage: 'Restart' },
});

/** Settings that the desktop shell stores for this computer. */
export const DesktopSettings = () => (
  <SettingsSection id="desktop">
    <LaunchRows />
    <WebUpdateRow />
    <LowMemoryRow />
  </SettingsSection>
);

function LaunchRows() {
  const { formatMessage } = useAppIntl();
  const [settings, change] = useShellSetting(getDesktopLaunchSettings);
  const [isBusy, setIsBusy] = useState(false);
  const isSearch = useContext(SettingsSearchContext);
  if (!settings?.supported) return null;
  const ask = async (wish: DesktopLaunchSettings) => {
    setIsBusy(true);
    await change({ ...settings, ...wish }, setDesktopLaunchSettings(wish));
    setIsBusy(false);
  };
  const { openAtLogin, openAsHidden } = settings;
  return (
    <>
      <SwitchRow
        label={formatMessage(LAUNCH.onStartup)}
        description={formatMessage(LAUNCH.onStartupDescription)}
        checked={openAtLogin}
        disabled={isBusy}
        onCheckedChange={(isOn) => void ask({ openAtLogin: isOn, openAsHidden: isOn && openAsHidden })}
      />
      {(openAtLogin || isSearch) && (
        <SwitchRow
          className="ps-8"
          label={formatMessage(LAUNCH.minimized)}
          description={formatMessage(LAUNCH.minimizedDescription)}
          checked={openAsHidden}
          disabled={isBusy || !openAtLogin}
          onCheckedChange={(isHidden) => void ask({ openAtLogin: true, openAsHidden: isHidden })}
        />
      )}
    </>
  );
}

function WebUpdateRow() {
  const { formatMessage } = useAppIntl();
  const [updates, change] = useShellSetting(getDesktopWebUpdateChannel);
  if (!updates) return null;
  const { channel, pending } = updates;
  return (
    <SelectRow
      stack
      label={formatMessage(UPDATES.label)}
      description={formatMessage(UPDATES.description, { channel })}
      value={channel}
      options={(['release', 'latest', 'off'] as const).map((value) => ({
        value,
        label: formatMessage(CHANNELS[value]),
      }))}
      onValueChange={(next) =>
        void change({ channel: next, pending: next !== 'off' && pending }, setDesktopWebUpdateChannel(next))
      }
    >
      {pending && channel !== 'off' && (
        <Button size="small" onClick={restartDesktopForWebUpdate}>
          {formatMessage(UPDATES.restart)}
        </Button>
      )}
    </SelectRow>
  );
}

function LowMemoryRow() {
  const { formatMessage } = useAppIntl();
  const [memory, change] = useShellSetting(getDesktopLowMemoryMode);
  if (!memory) return null;
  const { active, configured, restartRequired } = memory;
  return (
    <SwitchRow
      label={formatMessage(MEMORY.label)}
      description={formatMessage(restartRequired ? MEMORY.restart : MEMORY.description)}
      checked={configured}
      onCheckedChange={(isOn) =>
        void change({ active, configured: isOn, restartRequired: isOn !== active }, setDesktopLowMemoryMode(isOn))
      }
    >
      {restartRequired && (
        <Button size="small" onClick={() => void relaunchDesktop()}>
          {formatMessage(MEMORY.restartNow)}
        </Button>
      )}
    </SwitchRow>
  );
}
