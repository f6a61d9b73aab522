import { Download } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { NavEntry } from './nav-entry.tsx';
import { useInstallPrompt } from './use-install-prompt.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'settingsPage.install.label', defaultMessage: 'Install OSTREL' },
  description: {
    id: 'settingsPage.install.description',
    defaultMessage: 'Add to your home screen or desktop for a standalone app.',
  },
  manual: { id: 'settingsPage.install.manual', defaultMessage: 'Add to your Home Screen from Safari.' },
  manualInfo: {
    id: 'settingsPage.install.manualInfo',
    defaultMessage:
      'In Safari, tap Share → Add to Home Screen, keep Open as Web App on, then launch OSTREL from its new icon.',
  },
});

export function InstallEntry({ compact }: { readonly compact: boolean }) {
  const { formatMessage } = useAppIntl();
  const { canInstall, install, needsManualInstall } = useInstallPrompt();
  const label = formatMessage(MESSAGES.label);
  return (
    <div className="flex items-center gap-1">
      <NavEntry
        compact={compact}
        icon={<Download />}
        tone="primary"
        title={label}
        summary={formatMessage(needsManualInstall ? MESSAGES.manual : MESSAGES.description)}
        onClick={canInstall ? () => void install() : undefined}
      />
      {needsManualInstall && <SettingsInfo label={label}>{formatMessage(MESSAGES.manualInfo)}</SettingsInfo>}
    </div>
  );
}
