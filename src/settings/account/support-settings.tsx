import { LifeBuoy, Mail } from 'lucide-react';
import { SUPPORT_EMAIL } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';

const MESSAGES = messageDescriptorMap({
  helpSafety: { id: 'aboutSettings.helpSafety', defaultMessage: 'Help & safety' },
  helpSafetyDescription: {
    id: 'aboutSettings.helpSafetyDescription',
    defaultMessage: 'Blocking, hiding, muted words, reporting and getting help.',
  },
  contactSupport: { id: 'aboutSettings.contactSupport', defaultMessage: 'Contact support' },
  contactSupportDescription: {
    id: 'aboutSettings.contactSupportDescription',
    defaultMessage: 'Report inappropriate activity or ask for help at {email}.',
  },
});

export function SupportSettings() {
  const { formatMessage } = useAppIntl();
  return (
    <SettingsSection id="support">
      <SettingsRow
        icon={<LifeBuoy />}
        tone="success"
        label={formatMessage(MESSAGES.helpSafety)}
        description={formatMessage(MESSAGES.helpSafetyDescription)}
        to="/support"
      />
      {SUPPORT_EMAIL && (
        <SettingsRow
          chevron
          icon={<Mail />}
          tone="accent2"
          label={formatMessage(MESSAGES.contactSupport)}
          description={formatMessage(MESSAGES.contactSupportDescription, { email: SUPPORT_EMAIL })}
          href={`mailto:${SUPPORT_EMAIL}`}
        />
      )}
    </SettingsSection>
  );
}
