import { Compass, LifeBuoy, MessageSquareOff, UserRoundX } from 'lucide-react';
import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsNavContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SettingSwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { DiscoverCurationSettings } from './discover/discover-curation-settings.tsx';
import { MediaPrivacySettings } from './media-privacy-settings.tsx';

const MESSAGES = messageDescriptorMap({
  blocking: { id: 'privacySettings.blocking', defaultMessage: 'Blocking' },
  blockingInfo: {
    id: 'privacySettings.blockingInfo',
    defaultMessage:
      'Blocked people and muted words are hidden everywhere in OSTREL. Only you see these lists, and nobody is told.',
  },
  blockedPeople: { id: 'privacySettings.blockedPeople', defaultMessage: 'Blocked people' },
  mutedWords: { id: 'privacySettings.mutedWords', defaultMessage: 'Muted words' },
  none: { id: 'privacySettings.none', defaultMessage: 'None' },
  media: { id: 'privacySettings.media', defaultMessage: 'Media' },
  links: { id: 'privacySettings.links', defaultMessage: 'Links' },
  cleanLinks: { id: 'privacySettings.cleanLinks', defaultMessage: 'Clean up links' },
  cleanLinksDescription: {
    id: 'privacySettings.cleanLinksDescription',
    defaultMessage: 'Strip tracking parameters like utm_ and ?si= from links.',
  },
  library: { id: 'ostrel.library', defaultMessage: 'Emoji packs & themes' },
  browseDiscover: { id: 'naddrPage.browseDiscover', defaultMessage: 'Browse Discover' },
  helpSafety: { id: 'privacySettings.helpSafety', defaultMessage: 'Help & safety' },
  helpSafetyDescription: {
    id: 'privacySettings.helpSafetyDescription',
    defaultMessage: 'Blocking, hiding, muted words, reporting and getting help.',
  },
});

export function PrivacySettings() {
  const { formatMessage } = useAppIntl();
  const isSignedIn = useCurrentUser().user !== undefined;
  return (
    <>
      {isSignedIn && <BlockingSection />}
      <SettingsSection id="media" title={formatMessage(MESSAGES.media)}>
        <MediaPrivacySettings />
      </SettingsSection>
      <SettingsSection id="links" title={formatMessage(MESSAGES.links)}>
        <SettingSwitchRow
          setting="stripTrackingParams"
          label={formatMessage(MESSAGES.cleanLinks)}
          description={formatMessage(MESSAGES.cleanLinksDescription)}
        />
      </SettingsSection>
      <SettingsSection id="discover" title={formatMessage(MESSAGES.library)}>
        <SettingsRow
          icon={<Compass />}
          tone="accent2"
          label={formatMessage(MESSAGES.browseDiscover)}
          to="/discover?tab=communities"
        />
        <DiscoverCurationSettings />
      </SettingsSection>
      <SettingsSection>
        <SettingsRow
          icon={<LifeBuoy />}
          tone="success"
          label={formatMessage(MESSAGES.helpSafety)}
          description={formatMessage(MESSAGES.helpSafetyDescription)}
          to="/support"
        />
      </SettingsSection>
    </>
  );
}

function BlockingSection() {
  const { formatMessage, formatNumber } = useAppIntl();
  const { open } = useContext(SettingsNavContext);
  const { mutedPubkeys, ready } = useMuteList();
  const mutedWords = useSetting('mutedWords');
  const count = (number: number) => (number > 0 ? formatNumber(number) : formatMessage(MESSAGES.none));
  return (
    <SettingsSection title={formatMessage(MESSAGES.blocking)} info={formatMessage(MESSAGES.blockingInfo)}>
      <SettingsRow
        chevron
        icon={<UserRoundX />}
        tone="destructive"
        label={formatMessage(MESSAGES.blockedPeople)}
        value={ready ? count(mutedPubkeys.size) : undefined}
        onClick={() => open('blocked')}
      />
      <SettingsRow
        chevron
        icon={<MessageSquareOff />}
        tone="warning"
        label={formatMessage(MESSAGES.mutedWords)}
        value={count(mutedWords.length)}
        onClick={() => open('muted-words')}
      />
    </SettingsSection>
  );
}
