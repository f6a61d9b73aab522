import { useContext } from 'react';
import type { PushPrefs } from '#src/core/config/app-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';

const MESSAGES = messageDescriptorMap({
  notifyAbout: { id: 'notificationSettings.notifyAbout', defaultMessage: 'Notify me about' },
  mentions: { id: 'notificationSettings.pref.mentions', defaultMessage: 'Mentions' },
  mentionsDescription: {
    id: 'notificationSettings.pref.mentionsDescription',
    defaultMessage: 'When someone @-mentions you in a channel.',
  },
  replies: { id: 'notificationSettings.pref.replies', defaultMessage: 'Replies' },
  repliesDescription: {
    id: 'notificationSettings.pref.repliesDescription',
    defaultMessage: 'When someone replies to your message.',
  },
  reactions: { id: 'notificationSettings.pref.reactions', defaultMessage: 'Reactions' },
  reactionsDescription: {
    id: 'notificationSettings.pref.reactionsDescription',
    defaultMessage: 'When someone reacts to your message.',
  },
  directMessages: { id: 'notificationSettings.pref.dms', defaultMessage: 'Direct messages' },
  directMessagesDescription: {
    id: 'notificationSettings.pref.dmsDescription',
    defaultMessage: 'When you receive a DM.',
  },
  requests: { id: 'notificationSettings.pref.requests', defaultMessage: 'Message requests' },
  requestsDescription: {
    id: 'notificationSettings.pref.requestsDescription',
    defaultMessage: 'DMs from people you neither follow nor share a community with.',
  },
  requestsInfo: {
    id: 'notificationSettings.pref.requestsInfo',
    defaultMessage: 'A stranger controls the text, name and picture a notification shows.',
  },
  allGroupMessages: { id: 'notificationSettings.pref.allChannel', defaultMessage: 'All channel messages' },
  allGroupMessagesDescription: {
    id: 'notificationSettings.pref.allChannelDescription',
    defaultMessage: 'Every message in your channels, not just mentions. Noisy in busy servers.',
  },
});

const REQUESTS = messageDescriptorMap({
  full: { id: 'notificationSettings.pref.showFully', defaultMessage: 'Show fully' },
  generic: { id: 'notificationSettings.pref.hideContent', defaultMessage: 'Hide content' },
  off: { id: 'notificationSettings.pref.dontNotify', defaultMessage: "Don't notify" },
});
const REQUEST_CHOICES = ['full', 'generic', 'off'] as const satisfies PushPrefs['dmRequests'][];

type SwitchPref = Exclude<keyof PushPrefs, 'dmRequests'>;

export interface NotifyAboutProps {
  readonly busy?: boolean;
  readonly prefs: PushPrefs;
  readonly onSetPrefs: (prefs: PushPrefs) => void;
}

/** Chooses what notifications, sounds and the mark on the tab's icon are about, on all devices of the account. */
export function NotifyAboutSection({ busy = false, onSetPrefs, prefs }: NotifyAboutProps) {
  const { formatMessage } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  const switchFor = (pref: SwitchPref) => (
    <SwitchRow
      label={formatMessage(MESSAGES[pref])}
      description={formatMessage(MESSAGES[`${pref}Description`])}
      checked={prefs[pref]}
      disabled={busy}
      onCheckedChange={(isOn) => onSetPrefs({ ...prefs, [pref]: isOn })}
    />
  );
  return (
    <SettingsSection title={formatMessage(MESSAGES.notifyAbout)}>
      {switchFor('mentions')}
      {switchFor('replies')}
      {switchFor('reactions')}
      {switchFor('directMessages')}
      {(prefs.directMessages || isSearch) && (
        <SelectRow
          stack
          className="ps-8"
          label={formatMessage(MESSAGES.requests)}
          description={formatMessage(MESSAGES.requestsDescription)}
          info={formatMessage(MESSAGES.requestsInfo)}
          value={prefs.dmRequests}
          options={REQUEST_CHOICES.map((value) => ({ value, label: formatMessage(REQUESTS[value]) }))}
          disabled={busy}
          onValueChange={(dmRequests) => onSetPrefs({ ...prefs, dmRequests })}
        />
      )}
      {switchFor('allGroupMessages')}
    </SettingsSection>
  );
}
