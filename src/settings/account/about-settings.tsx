import { useContext } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { HAS_RELEASES } from '#src/shell/updates/use-app-releases.ts';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { VersionLabel } from './version-label.tsx';

const MESSAGES = messageDescriptorMap({
  tagline: { id: 'aboutSettings.tagline', defaultMessage: 'Private communities that need no host.' },
  version: { id: 'aboutSettings.version', defaultMessage: 'Version' },
  whatsNew: { id: 'aboutSettings.whatsNew', defaultMessage: "What's new" },
  getTheApps: { id: 'aboutSettings.getTheApps', defaultMessage: 'Get the apps' },
  terms: { id: 'aboutSettings.terms', defaultMessage: 'Terms of service' },
  privacyPolicy: { id: 'aboutSettings.privacyPolicy', defaultMessage: 'Privacy policy' },
});

export function AboutSettings() {
  const { formatMessage } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  return (
    <>
      {!isSearch && (
        <div className="flex items-center gap-4">
          <SarvikCrest size={48} className="flex-none" />
          <div className="min-w-0">
            <p className="font-mono text-lg font-semibold">{APP_NAME}</p>
            <p className="text-muted-foreground">{formatMessage(MESSAGES.tagline)}</p>
          </div>
        </div>
      )}
      <SettingsSection id="about">
        <SettingsRow label={formatMessage(MESSAGES.version)}>
          {/* Shown in full on phones too, because users read it out when they ask for help. */}
          <span className="num text-muted-foreground">
            <VersionLabel />
          </span>
        </SettingsRow>
        <SettingsRow label={formatMessage(MESSAGES.whatsNew)} to="/changelog" />
        {HAS_RELEASES && <SettingsRow label={formatMessage(MESSAGES.getTheApps)} to="/downloads" />}
      </SettingsSection>
      <SettingsSection>
        <SettingsRow label={formatMessage(MESSAGES.terms)} to="/terms" />
        <SettingsRow label={formatMessage(MESSAGES.privacyPolicy)} to="/privacy" />
      </SettingsSection>
    </>
  );
}
