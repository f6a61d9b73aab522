// All panes of the settings. Each is loaded when it is opened, and all of them for a search. Add new panes here, in the
// order in which the search should show them.
import {
  Bell,
  CircleQuestionMark,
  Database,
  Gem,
  Info,
  Mail,
  MessageCircle,
  MessageSquareOff,
  Monitor,
  Palette,
  RadioTower,
  Shield,
  Smile,
  User,
  UserRoundX,
  Volume2,
  Wallet,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isIos } from '#src/core/config/platform.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOwnSovra } from '#src/personal/sovra/use-own-sovra.ts';
import { lazyPart, type LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { SettingsTone } from '#src/shell/ui/settings/settings-icon.tsx';
import type { SettingsPaneId } from '#src/shell/ui/settings/settings-targets.ts';
import { VersionLabel } from '../account/version-label.tsx';

const TITLES = messageDescriptorMap({
  sovra: { id: 'settingsPage.sovra.title', defaultMessage: 'OSTREL Sovra' },
  profile: { id: 'settingsPage.profile.title', defaultMessage: 'Profile' },
  account: { id: 'settingsPage.account.title', defaultMessage: 'Account' },
  notifications: { id: 'settingsPage.notifications.title', defaultMessage: 'Notifications' },
  privacy: { id: 'settingsPage.privacy.title', defaultMessage: 'Privacy & safety' },
  appearance: { id: 'settingsPage.appearance.title', defaultMessage: 'Appearance' },
  chat: { id: 'settingsPage.chat.title', defaultMessage: 'Chats' },
  emojis: { id: 'settingsPage.emojis.title', defaultMessage: 'Emoji packs' },
  dms: { id: 'settingsPage.dms.title', defaultMessage: 'Direct messages' },
  voice: { id: 'settingsPage.voice.title', defaultMessage: 'Voice' },
  support: { id: 'settingsPage.support.title', defaultMessage: 'Help & support' },
  about: { id: 'settingsPage.about.title', defaultMessage: 'About OSTREL' },
  blocked: { id: 'settingsPage.blocked.title', defaultMessage: 'Blocked people' },
  mutedWords: { id: 'settingsPage.mutedWords.title', defaultMessage: 'Muted words' },
  relays: { id: 'settingsPage.relays.title', defaultMessage: 'Relays' },
  wallet: { id: 'settingsPage.wallet.title', defaultMessage: 'Wallet' },
  storage: { id: 'settingsPage.storage.title', defaultMessage: 'Storage' },
  desktop: { id: 'settingsPage.desktop.title', defaultMessage: 'Desktop' },
});

/** The list separates the groups with a line. */
const GROUPS = ['sovra', 'account', 'use', 'data', 'help'] as const;

export interface SettingsPane {
  readonly id: SettingsPaneId;
  readonly title: MessageDescriptor;
  readonly icon: ReactNode;
  readonly tone: SettingsTone;
  /** A short description of its content. */
  readonly summary?: ReactNode;
  /** Its group in the list. Undefined for panes that are opened from another one. */
  readonly group?: (typeof GROUPS)[number];
  /** Hidden when signed out. */
  readonly needsAccount?: boolean;
  /** Hidden on devices for which it returns false. */
  readonly isOffered?: () => boolean;
  /** Must render `SettingsSection`s. */
  readonly Content: LazyPart<object>;
}

const CATALOG: readonly SettingsPane[] = [
  {
    id: 'sovra',
    title: TITLES.sovra,
    summary: <SovraSummary />,
    icon: <Gem />,
    tone: 'accent2',
    group: 'sovra',
    needsAccount: true,
    Content: lazyPart('elsewhere', async () => (await import('../sovra/sovra-settings.tsx')).SovraSettings),
  },
  {
    id: 'account',
    title: TITLES.account,
    summary: <AccountSummary />,
    icon: <User />,
    tone: 'primary',
    group: 'account',
    Content: lazyPart('elsewhere', async () => (await import('../account/account-settings.tsx')).AccountSettings),
  },
  {
    id: 'notifications',
    title: TITLES.notifications,
    summary: <AppMessage id="settingsPage.notifications.summary" defaultMessage="Mentions, replies and messages" />,
    icon: <Bell />,
    tone: 'warning',
    group: 'account',
    Content: lazyPart(
      'elsewhere',
      async () => (await import('#src/notify/settings/notification-settings.tsx')).NotificationSettings,
    ),
  },
  {
    id: 'privacy',
    title: TITLES.privacy,
    summary: <PrivacySummary />,
    icon: <Shield />,
    tone: 'success',
    group: 'account',
    Content: lazyPart('elsewhere', async () => (await import('../privacy/privacy-settings.tsx')).PrivacySettings),
  },
  {
    id: 'appearance',
    title: TITLES.appearance,
    summary: (
      <AppMessage id="settingsPage.appearance.summary" defaultMessage="Theme, language, text size and effects" />
    ),
    icon: <Palette />,
    tone: 'accent2',
    group: 'use',
    Content: lazyPart(
      'elsewhere',
      async () => (await import('../appearance/appearance-settings.tsx')).AppearanceSettings,
    ),
  },
  {
    id: 'chat',
    title: TITLES.chat,
    summary: <AppMessage id="settingsPage.chat.summary" defaultMessage="Sending, typing and reactions" />,
    icon: <MessageCircle />,
    tone: 'primary',
    group: 'use',
    Content: lazyPart('elsewhere', async () => (await import('../chat/chat-settings.tsx')).ChatSettings),
  },
  {
    id: 'dms',
    title: TITLES.dms,
    summary: <AppMessage id="settingsPage.dms.summary" defaultMessage="Requests and previews" />,
    icon: <Mail />,
    tone: 'accent2',
    group: 'use',
    Content: lazyPart(
      'elsewhere',
      async () => (await import('../dms/direct-message-settings.tsx')).DirectMessageSettings,
    ),
  },
  {
    id: 'voice',
    title: TITLES.voice,
    summary: <AppMessage id="settingsPage.voice.summary" defaultMessage="Devices and noise filtering" />,
    icon: <Volume2 />,
    tone: 'success',
    group: 'use',
    Content: lazyPart('elsewhere', async () => (await import('../voice/voice-settings.tsx')).VoiceSettings),
  },
  {
    id: 'relays',
    title: TITLES.relays,
    summary: <AppMessage id="settingsPage.relays.summary" defaultMessage="Where your account and uploads live" />,
    icon: <RadioTower />,
    tone: 'accent2',
    group: 'data',
    Content: lazyPart('elsewhere', async () => (await import('../relays/relays-settings.tsx')).RelaysSettings),
  },
  {
    id: 'support',
    title: TITLES.support,
    summary: <AppMessage id="settingsPage.support.summary" defaultMessage="Safety guide and contact" />,
    icon: <CircleQuestionMark />,
    tone: 'success',
    group: 'help',
    Content: lazyPart('elsewhere', async () => (await import('../account/support-settings.tsx')).SupportSettings),
  },
  {
    id: 'about',
    title: TITLES.about,
    summary: <VersionLabel />,
    icon: <Info />,
    tone: 'muted',
    group: 'help',
    Content: lazyPart('elsewhere', async () => (await import('../account/about-settings.tsx')).AboutSettings),
  },
  {
    id: 'profile',
    title: TITLES.profile,
    icon: <User />,
    tone: 'primary',
    needsAccount: true,
    Content: lazyPart('elsewhere', async () => (await import('../profile/edit/profile-settings.tsx')).ProfileSettings),
  },
  {
    id: 'blocked',
    title: TITLES.blocked,
    icon: <UserRoundX />,
    tone: 'destructive',
    needsAccount: true,
    Content: lazyPart(
      'elsewhere',
      async () => (await import('../privacy/muted-people-settings.tsx')).MutedPeopleSettings,
    ),
  },
  {
    id: 'muted-words',
    title: TITLES.mutedWords,
    icon: <MessageSquareOff />,
    tone: 'warning',
    needsAccount: true,
    Content: lazyPart(
      'elsewhere',
      async () => (await import('../privacy/muted-words-settings.tsx')).MutedWordsSettings,
    ),
  },
  {
    id: 'emojis',
    title: TITLES.emojis,
    summary: <AppMessage id="settingsPage.emojis.summary" defaultMessage="Custom emoji you made or added" />,
    icon: <Smile />,
    tone: 'warning',
    group: 'use',
    needsAccount: true,
    Content: lazyPart(
      'elsewhere',
      async () => (await import('../appearance/emoji-pack-settings.tsx')).EmojiPackSettings,
    ),
  },
  {
    id: 'wallet',
    title: TITLES.wallet,
    summary: <AppMessage id="settingsPage.wallet.summary" defaultMessage="Lightning wallet and zaps" />,
    icon: <Wallet />,
    tone: 'success',
    group: 'data',
    needsAccount: true,
    isOffered: () => !isIos(),
    Content: lazyPart('elsewhere', async () => (await import('../wallet/wallet-settings.tsx')).WalletSettings),
  },
  {
    id: 'storage',
    title: TITLES.storage,
    summary: <AppMessage id="settingsPage.storage.summary" defaultMessage="What's kept on this device" />,
    icon: <Database />,
    tone: 'warning',
    group: 'data',
    Content: lazyPart('elsewhere', async () => (await import('../storage/storage-settings.tsx')).StorageSettings),
  },
  {
    id: 'desktop',
    title: TITLES.desktop,
    summary: <AppMessage id="settingsPage.desktop.summary" defaultMessage="Startup, the tray and memory" />,
    icon: <Monitor />,
    tone: 'primary',
    group: 'data',
    isOffered: isDesktopShell,
    Content: lazyPart('elsewhere', async () => (await import('../desktop/desktop-settings.tsx')).DesktopSettings),
  },
];

export interface SettingsCatalog {
  readonly panes: ReadonlyMap<SettingsPaneId, SettingsPane>;
  readonly groups: readonly (readonly SettingsPane[])[];
}

const SUMMARIES = messageDescriptorMap({
  account: { id: 'settingsPage.account.summary', defaultMessage: 'Keys, sync and account standing' },
  accountLoggedOut: { id: 'settingsPage.account.summaryLoggedOut', defaultMessage: 'Log in or create an account' },
  privacy: { id: 'settingsPage.privacy.summary', defaultMessage: 'Blocking, muted words and media' },
  privacyLoggedOut: { id: 'settingsPage.privacy.summaryLoggedOut', defaultMessage: 'Media, links and Discover' },
  sovra: { id: 'settingsPage.sovra.summary', defaultMessage: 'Premium, for $0.00' },
  sovraActive: { id: 'settingsPage.sovra.summaryActive', defaultMessage: 'Active. Thanks for being Sovra' },
});

function AccountSummary() {
  const { formatMessage } = useAppIntl();
  return formatMessage(useCurrentUser().user ? SUMMARIES.account : SUMMARIES.accountLoggedOut);
}

function PrivacySummary() {
  const { formatMessage } = useAppIntl();
  return formatMessage(useCurrentUser().user ? SUMMARIES.privacy : SUMMARIES.privacyLoggedOut);
}

function SovraSummary() {
  const { formatMessage } = useAppIntl();
  return formatMessage(useOwnSovra().sovra ? SUMMARIES.sovraActive : SUMMARIES.sovra);
}

/** The panes available to this user on this device. */
export function useSettingsCatalog(): SettingsCatalog {
  const isSignedIn = useCurrentUser().user !== undefined;
  const panes = CATALOG.filter(
    ({ needsAccount = false, isOffered }) => (isSignedIn || !needsAccount) && (isOffered?.() ?? true),
  );
  const groups = GROUPS.map((group) => panes.filter((pane) => pane.group === group));
  return {
    panes: new Map(panes.map((pane) => [pane.id, pane])),
    groups: groups.filter((group) => group.length > 0),
  };
}
