import { RadioTower } from 'lucide-react';
import { useContext } from 'react';
import { useSettings } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsNavContext, SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SettingSwitchRow } from '#src/shell/ui/settings/switch-row.tsx';

const MESSAGES = messageDescriptorMap({
  turnOff: { id: 'directMessageSettings.turnOff', defaultMessage: 'Turn off direct messages' },
  turnOffDescription: {
    id: 'directMessageSettings.turnOffDescription',
    defaultMessage: 'Stop receiving DMs on all your devices. Existing conversations are kept.',
  },
  inbox: { id: 'directMessageSettings.inbox', defaultMessage: 'Inbox' },
  requests: { id: 'directMessageSettings.requests', defaultMessage: 'Message requests' },
  requestsDescription: {
    id: 'directMessageSettings.requestsDescription',
    defaultMessage: 'Show DMs from strangers under Requests. Off hides them.',
  },
  previews: { id: 'directMessageSettings.previews', defaultMessage: 'Message previews' },
  previewsDescription: {
    id: 'directMessageSettings.previewsDescription',
    defaultMessage: 'Show the latest message under each conversation in your DM list.',
  },
  recentRail: { id: 'directMessageSettings.recentRail', defaultMessage: 'Recent DMs in the rail' },
  recentRailDescription: {
    id: 'directMessageSettings.recentRailDescription',
    defaultMessage: 'Show unread DMs at the top of the server rail.',
  },
  relaysFooter: {
    id: 'directMessageSettings.relaysFooter',
    defaultMessage: 'Where messages from other Nostr apps arrive.',
  },
  messageRelays: { id: 'directMessageSettings.messageRelays', defaultMessage: 'Message relays' },
  none: { id: 'directMessageSettings.none', defaultMessage: 'None' },
});

export function DirectMessageSettings() {
  const { formatMessage, formatNumber } = useAppIntl();
  const { has, open } = useContext(SettingsNavContext);
  const isSearch = useContext(SettingsSearchContext);
  const { dmRelays, dmsDisabled } = useSettings(['dmRelays', 'dmsDisabled']);
  return (
    <>
      <SettingsSection id="dms">
        <SettingSwitchRow
          setting="dmsDisabled"
          label={formatMessage(MESSAGES.turnOff)}
          description={formatMessage(MESSAGES.turnOffDescription)}
        />
      </SettingsSection>
      {(!dmsDisabled || isSearch) && (
        <>
          <SettingsSection title={formatMessage(MESSAGES.inbox)}>
            <SettingSwitchRow
              setting="showDmRequests"
              label={formatMessage(MESSAGES.requests)}
              description={formatMessage(MESSAGES.requestsDescription)}
            />
            <SettingSwitchRow
              setting="showDmPreviews"
              label={formatMessage(MESSAGES.previews)}
              description={formatMessage(MESSAGES.previewsDescription)}
            />
            <SettingSwitchRow
              setting="showRecentRailDms"
              label={formatMessage(MESSAGES.recentRail)}
              description={formatMessage(MESSAGES.recentRailDescription)}
            />
          </SettingsSection>
          {has('relays') && (
            <SettingsSection footer={formatMessage(MESSAGES.relaysFooter)}>
              <SettingsRow
                chevron
                icon={<RadioTower />}
                tone="accent2"
                label={formatMessage(MESSAGES.messageRelays)}
                value={dmRelays.length > 0 ? formatNumber(dmRelays.length) : formatMessage(MESSAGES.none)}
                onClick={() => open('relays')}
              />
            </SettingsSection>
          )}
        </>
      )}
    </>
  );
}
