import { Play } from 'lucide-react';
import { useContext, useEffect, useId, useState, type ReactNode } from 'react';
import { watchOtherTabsLocal } from '#src/core/local-storage.ts';
import { NOTIFICATION_SOUND_KEY } from '#src/core/names/storage-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { Slider } from '#src/shell/ui/inputs/slider.tsx';
import {
  loadNotificationSound,
  NOTIFICATION_SOUNDS,
  playNotificationSound,
  saveNotificationSound,
  SOUND_CREDITS,
  type NotificationSoundSetting,
} from '../sounds/notification-sound.ts';

const MESSAGES = messageDescriptorMap({
  sound: { id: 'notificationSettings.sound', defaultMessage: 'Sound' },
  notificationSound: { id: 'notificationSettings.notificationSound', defaultMessage: 'Notification sound' },
  description: {
    id: 'notificationSettings.notificationSoundDescription',
    defaultMessage: 'Plays for new activity while OSTREL is open.',
  },
  info: {
    id: 'notificationSettings.soundInfo',
    defaultMessage:
      'Background push and Android use the sound selected by your device. Browsers may require one interaction with OSTREL before allowing in-page audio. Sounds are CC0 or CC BY-SA; see the <link>sound credits</link>.',
  },
  soundBy: { id: 'notificationSettings.soundBy', defaultMessage: '{label} by {creator}' },
  preview: { id: 'notificationSettings.previewSound', defaultMessage: 'Preview sound' },
  volume: { id: 'notificationSettings.volume', defaultMessage: 'Volume' },
  volumeLabel: { id: 'notificationSettings.volumeLabel', defaultMessage: 'Notification sound volume' },
});

const VOLUME_STEP = 0.05;

/** The notification sound while the app is open, on this device. */
export function NotificationSoundSection() {
  const { formatMessage, formatNumber } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  const [setting, setSetting] = useState(loadNotificationSound);
  useEffect(() => watchOtherTabsLocal(NOTIFICATION_SOUND_KEY, () => setSetting(loadNotificationSound())), []);
  const change = (part: Partial<NotificationSoundSetting>) =>
    setSetting(saveNotificationSound({ ...setting, ...part }));
  const volumeId = useId();
  const percent = formatNumber(setting.volume, { style: 'percent', maximumFractionDigits: 0 });
  const credits = (parts: ReactNode[]) => (
    <a href={SOUND_CREDITS} target="_blank" rel="noopener noreferrer" className="underline">
      {parts}
    </a>
  );
  return (
    <SettingsSection title={formatMessage(MESSAGES.sound)}>
      <SwitchRow
        label={formatMessage(MESSAGES.notificationSound)}
        description={formatMessage(MESSAGES.description)}
        info={formatMessage(MESSAGES.info, { link: credits })}
        checked={setting.enabled}
        onCheckedChange={(enabled) => change({ enabled })}
      />
      {(setting.enabled || isSearch) && (
        <SelectRow
          stack
          label={formatMessage(MESSAGES.sound)}
          value={setting.sound}
          options={NOTIFICATION_SOUNDS.map(({ creator, id, label }) => ({
            value: id,
            label: formatMessage(MESSAGES.soundBy, { label, creator }),
          }))}
          onValueChange={(sound) => change({ sound })}
        >
          <IconButton
            label={formatMessage(MESSAGES.preview)}
            className="flex-none"
            onClick={() => playNotificationSound({ settings: setting, preview: true })}
          >
            <Play />
          </IconButton>
        </SelectRow>
      )}
      {(setting.enabled || isSearch) && (
        <SettingsRow stack label={formatMessage(MESSAGES.volume)} controlId={volumeId}>
          <Slider
            id={volumeId}
            aria-label={formatMessage(MESSAGES.volumeLabel)}
            aria-valuetext={percent}
            value={setting.volume}
            onValueChange={(volume) => change({ volume })}
            max={1}
            step={VOLUME_STEP}
            className="w-36"
          />
          <span className="num w-10 flex-none text-end text-sm text-muted-foreground">{percent}</span>
        </SettingsRow>
      )}
    </SettingsSection>
  );
}
