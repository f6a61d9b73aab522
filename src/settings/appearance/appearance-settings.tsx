import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { FontScaleSettings } from './font-scale-settings.tsx';
import { LanguageSettings } from './language-settings.tsx';
import { MotionSettings } from './motion-settings.tsx';
import { ThemeSelector } from './theme-selector.tsx';

const MESSAGES = messageDescriptorMap({
  text: { id: 'settingsPage.appearance.text', defaultMessage: 'Text' },
  motion: { id: 'settingsPage.appearance.motion', defaultMessage: 'Effects' },
});

export function AppearanceSettings() {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <SettingsSection id="appearance" bare>
        <ThemeSelector />
      </SettingsSection>
      <SettingsSection title={formatMessage(MESSAGES.text)}>
        <LanguageSettings />
        <FontScaleSettings />
      </SettingsSection>
      <SettingsSection title={formatMessage(MESSAGES.motion)}>
        <MotionSettings />
      </SettingsSection>
    </>
  );
}
