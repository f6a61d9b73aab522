// Every page of the program under its name. Its code is loaded when it is first opened. A page that does not exist yet
// is a `ComingPage`; who builds it puts a `lazyPart` there.
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const ComingPage = lazyPart('elsewhere', async () => (await import('./coming-page.tsx')).ComingPage);

export interface LoginDialogProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly onLogin: () => void;
  /** The person would rather have a new account. */
  readonly onSignupClick?: (() => void) | undefined;
}
export interface SignupWizardProps {
  readonly onExit: () => void;
}

export const PAGES = {
  TavrinePage: lazyPart('reading', async () => (await import('./community-page.tsx')).CommunityPage),
  /** Panes of that page, for which the rail has entries of their own. */
  FeedPane: lazyPart(
    'elsewhere',
    async () => (await import('#src/community/page/feed/all-messages-pane.tsx')).AllMessagesPane,
  ),
  TopicsPane: ComingPage,
  HistoryAuditPage: ComingPage,
  DMsPage: lazyPart('elsewhere', async () => (await import('#src/dm/ui/dms-page.tsx')).DMsPage),
  DiscoverPage: ComingPage,
  InvitePage: lazyPart('elsewhere', async () => (await import('#src/discover/join/invite-page.tsx')).InvitePage),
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
  SharePage: ComingPage,
  GiftPage: ComingPage,
  MeshPage: ComingPage,
  UserPage: lazyPart('elsewhere', async () => (await import('#src/settings/profile/page/user-page.tsx')).UserPage),
  NaddrPage: lazyPart('elsewhere', async () => (await import('#src/settings/profile/page/naddr-page.tsx')).NaddrPage),
  ChangelogPage: ComingPage,
  DownloadsPage: ComingPage,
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
  /** In place of the landing page. */
  SignupWizard: lazyPart<SignupWizardProps>(
    'elsewhere',
    async () => (await import('#src/onboarding/signup/signup-wizard.tsx')).SignupWizard,
  ),
  /** Over any other page. */
  SignupDialog: lazyPart(
    'elsewhere',
    async () => (await import('#src/onboarding/signup/signup-dialog.tsx')).SignupDialog,
  ),
};

export type PageName = keyof typeof PAGES;

/** The rail and the menus leave out what leads nowhere. */
export function isPageBuilt(name: PageName): boolean {
  return PAGES[name] !== ComingPage;
}

const PAGE_AT: Readonly<Record<string, PageName>> = {
  '/changelog': 'ChangelogPage',
  '/dm': 'DMsPage',
  '/downloads': 'DownloadsPage',
  '/privacy': 'PrivacyPolicyPage',
  '/support': 'SupportPage',
  '/terms': 'TermsPage',
};

/** What `HasPageContext` holds. */
export function hasPage(address: string): boolean {
  const name = PAGE_AT[address];
  return !name || isPageBuilt(name);
}
