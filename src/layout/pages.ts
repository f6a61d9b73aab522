// All pages of the app by name. Their code is loaded when they are first opened.
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export interface LoginDialogProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly onLogin: () => void;
  /** Called when the user prefers to create a new account. */
  readonly onSignupClick?: (() => void) | undefined;
}
export interface SignupWizardProps {
  readonly onExit: () => void;
}

/** So that the first render already shows the messages of the last visit. */
const readSnapshots = async () => (await import('#src/dm/snapshots/snapshots-ready.ts')).snapshotsReady();

export const PAGES = {
  TavrinePage: lazyPart('reading', async () => (await import('./community-page.tsx')).CommunityPage),
  /** Panes of that page which have their own entries in the navigation rail. */
  FeedPane: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/page/feed/all-messages-pane.tsx')).AllMessagesPane,
  ),
  TopicsPane: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/features/topics/topics-pane.tsx')).TopicsPane,
  ),
  HistoryAuditPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/settings/history/audit/history-audit-page.tsx')).HistoryAuditPage,
  ),
  DMsPage: lazyPart('elsewhere', async () => {
    const [{ DMsPage }] = await Promise.all([import('#src/dm/ui/dms-page.tsx'), readSnapshots()]);
    return DMsPage;
  }),
  DiscoverPage: lazyPart('elsewhere', async () => (await import('#src/discover/page/discover-page.tsx')).DiscoverPage),
  InvitePage: lazyPart('elsewhere', async () => (await import('#src/discover/join/invite-page.tsx')).InvitePage),
  WorkspaceInvitePage: lazyPart(
    'elsewhere',
    async () => (await import('#src/discover/add/workspace-invite-page.tsx')).WorkspaceInvitePage,
  ),
  InvitesPage: lazyPart('elsewhere', async () => (await import('#src/discover/join/invites-page.tsx')).InvitesPage),
  NotificationsPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/discover/notifications/notifications-page.tsx')).NotificationsPage,
  ),
  SettingsPage: lazyPart('elsewhere', async () => (await import('#src/settings/page/settings-page.tsx')).SettingsPage),
  ProfileDialog: lazyPart(
    'elsewhere',
    async () => (await import('#src/settings/profile/view/profile-dialog.tsx')).ProfileDialog,
  ),
  SharePage: lazyPart('elsewhere', async () => (await import('#src/discover/share/share-page.tsx')).SharePage),
  GiftPage: lazyPart('elsewhere', async () => (await import('#src/settings/sovra/gift/gift-page.tsx')).GiftPage),
  GroupsPage: lazyPart('elsewhere', async () => {
    const [{ GroupsPage }] = await Promise.all([import('./groups-page.tsx'), readSnapshots()]);
    return GroupsPage;
  }),
  MeshPage: lazyPart('elsewhere', async () => (await import('#src/apps/mesh/mesh-page.tsx')).MeshPage),
  UserPage: lazyPart('elsewhere', async () => (await import('#src/settings/profile/page/user-page.tsx')).UserPage),
  NaddrPage: lazyPart('elsewhere', async () => (await import('#src/settings/profile/page/naddr-page.tsx')).NaddrPage),
  ChangelogPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/apps/pages/changelog/changelog-page.tsx')).ChangelogPage,
  ),
  DownloadsPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/apps/pages/downloads/downloads-page.tsx')).DownloadsPage,
  ),
  PrivacyPolicyPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/onboarding/pages/privacy-policy-page.tsx')).PrivacyPolicyPage,
  ),
  TermsPage: lazyPart('elsewhere', async () => (await import('#src/onboarding/pages/terms-page.tsx')).TermsPage),
  SupportPage: lazyPart('elsewhere', async () => (await import('#src/onboarding/pages/support-page.tsx')).SupportPage),
  RemoteLoginSuccessPage: lazyPart(
    'elsewhere',
    async () => (await import('#src/onboarding/signin/remote-login-success-page.tsx')).RemoteLoginSuccessPage,
  ),
  LoginDialog: lazyPart<LoginDialogProps>(
    'sign-in',
    async () => (await import('#src/onboarding/signin/login-screen.tsx')).LoginScreen,
  ),
  /** Replaces the landing page. */
  SignupWizard: lazyPart<SignupWizardProps>(
    'elsewhere',
    async () => (await import('#src/onboarding/signup/signup-wizard.tsx')).SignupWizard,
  ),
  /** Shown on top of any other page. */
  SignupDialog: lazyPart(
    'elsewhere',
    async () => (await import('#src/onboarding/signup/signup-dialog.tsx')).SignupDialog,
  ),
};

export type PageName = keyof typeof PAGES;
