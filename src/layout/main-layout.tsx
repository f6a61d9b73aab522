'use no memo';

// The frame of every page: the navigation rail, the page, and overlays.
import { Suspense, useContext, type ReactNode } from 'react';
import { CONFIGURED_COMMUNITY_ID, HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFormerMembership } from '#src/community/sync/list/use-former-membership.ts';
import { PlaceCardsContext, type PlaceCards } from '#src/chat/render/cards/place-cards.ts';
import { AppsProvider } from '#src/apps/provider/apps-provider.tsx';
import { DmCallProvider } from '#src/calls/direct/dm-call-provider.tsx';
import { CallProvider } from '#src/calls/provider/call-provider.tsx';
import { StatusDialog } from '#src/settings/profile/own/status-part.ts';
import { drawDownscaledImage } from '#src/media/pictures/downscaled-image.tsx';
import { drawEmojiText } from '#src/personal/emoji/render-custom-emojis.tsx';
import { PAGES } from './pages.ts';
import { RemoveFromDeviceContext, type RemoveFromDevice } from '#src/chat/timeline/message/menu/remove-from-device.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { ProfileOverlayContext, SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { AccountAreaContext, type AccountAreaProps } from '#src/shell/ui/panes/account-area.tsx';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { notePageFocus } from '#src/shell/ui/focus/focus-return.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { DrawImageContext } from '#src/shell/ui/people/avatar.tsx';
import { EmojiTextContext } from '#src/shell/ui/people/people-context.ts';
import { StatusDialogContext, type StatusDialogProps } from '#src/shell/ui/people/status-dialog-context.ts';
import { SignInScreenContext } from '#src/shell/ui/inputs/sign-in-button.tsx';
import { ProfileCards } from './profile-cards.tsx';
import { QuickSwitcher } from './quick-switcher/quick-switcher.tsx';
import { ServerRail } from './server-rail.tsx';
import { SettingsOverlayFrame } from './settings-overlay-frame.tsx';
import { drawSignInScreen } from './sign-in-screen.tsx';
import { SignupOverPage } from './signup-over-page.tsx';

const loadPurge = lazyModule('elsewhere', () => import('#src/community/sync/store/local/purge-event.ts'));

export const LoginArea = lazyPart(
  'reading',
  async () => (await import('#src/settings/account-menu/login-area.tsx')).LoginArea,
);
const drawLoginArea = (props: AccountAreaProps) => <LoginArea {...props} />;

const drawStatusDialog = (props: StatusDialogProps) => <StatusDialog {...props} />;

const DirectInviteNotifier = lazyPart(
  'page',
  async () => (await import('#src/discover/join/direct-invite-notifier.tsx')).DirectInviteNotifier,
);

const removeFromDevice: RemoveFromDevice = async (...message) => {
  const { purgeEventLocally } = await loadPurge();
  await purgeEventLocally(...message);
};

/** The cards for links to communities, groups and pages in messages. */
const PLACE_CARDS: PlaceCards = {
  Invite: lazyPart('page', async () => (await import('#src/community/page/cards/invite-card.tsx')).InviteCard),
  Route: lazyPart('page', async () => (await import('#src/dm/ui/link-card.tsx')).LinkCard),
  ...(HAS_GROUP_PAGES && {
    Route: lazyPart('elsewhere', async () => (await import('#src/groups/cards/group-link-card.tsx')).GroupLinkCard),
    Group: lazyPart('elsewhere', async () => (await import('#src/groups/cards/group-invite-card.tsx')).GroupInviteCard),
    Workspace: lazyPart('elsewhere', async () => (await import('./workspace-card.tsx')).WorkspaceCard),
  }),
};

const LOADING = { id: 'mainLayout.loadingPage', defaultMessage: 'Loading page' };

interface MainLayoutProps {
  /** Whether the page uses the whole window. Only calls and mini-apps continue to run around it. */
  readonly isBare?: boolean;
  readonly children: ReactNode;
}

export const MainLayout = ({ children, isBare = false }: MainLayoutProps) => (
  <RemoveFromDeviceContext value={removeFromDevice}>
    <PeopleDrawing>
      <PlaceCardsContext value={PLACE_CARDS}>
        <CallProvider>
          <DmCallProvider>
            <AppsProvider>
              {isBare ? <Suspense fallback={<PageLoadingFallback />}>{children}</Suspense> : <Frame>{children}</Frame>}
            </AppsProvider>
          </DmCallProvider>
        </CallProvider>
      </PlaceCardsContext>
    </PeopleDrawing>
  </RemoveFromDeviceContext>
);

/** Shows people with the custom emoji in their names, and loads images in the size in which they are displayed. */
const PeopleDrawing = ({ children }: { readonly children: ReactNode }) => (
  <EmojiTextContext value={drawEmojiText}>
    <DrawImageContext value={drawDownscaledImage}>{children}</DrawImageContext>
  </EmojiTextContext>
);

function Frame({ children }: { readonly children: ReactNode }) {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const settings = useContext(SettingsOverlayContext);
  const profile = useContext(ProfileOverlayContext);
  const goBack = () => void navigate(-1);
  // The pages of a community have their own navigation in the channel column, which only members see.
  const isOutside = useFormerMembership(CONFIGURED_COMMUNITY_ID) !== undefined;
  const inCommunity = pathname.startsWith('/c/') && !isOutside;
  return (
    <div className="flex h-full overflow-hidden">
      <ServerRail className={inCommunity ? 'sidebar:hidden' : undefined} />
      <div className="relative flex min-w-0 flex-1">
        <div className="contents" inert={settings.open || profile.pubkey !== undefined} onFocus={notePageFocus}>
          <AccountAreaContext value={drawLoginArea}>
            <SignInScreenContext value={drawSignInScreen}>
              <ProfileCards>
                <StatusDialogContext value={drawStatusDialog}>
                  <Suspense fallback={<PageLoadingFallback />}>{children}</Suspense>
                </StatusDialogContext>
              </ProfileCards>
            </SignInScreenContext>
          </AccountAreaContext>
        </div>
        <SignupOverPage />
        <QuickSwitcher />
        <LaterPart>
          <DirectInviteNotifier />
        </LaterPart>
        {profile.opening && !profile.pubkey && <OverlayLoadingScrim />}
        {profile.pubkey && (
          <Suspense fallback={<OverlayLoadingScrim onDismiss={goBack} />}>
            <PAGES.ProfileDialog pubkey={profile.pubkey} onClose={goBack} />
          </Suspense>
        )}
        {settings.open && (
          <SettingsOverlayFrame onClose={settings.close}>
            <Suspense fallback={<PageLoadingFallback />}>
              <PAGES.SettingsPage section={settings.section} onClose={settings.close} />
            </Suspense>
          </SettingsOverlayFrame>
        )}
      </div>
    </div>
  );
}

export function PageLoadingFallback() {
  const { formatMessage } = useAppIntl();
  return (
    <div
      role="status"
      aria-label={formatMessage(LOADING)}
      className="absolute inset-0 grid place-items-center bg-background"
    >
      <AwaitedPage />
    </div>
  );
}

function OverlayLoadingScrim({ onDismiss }: { readonly onDismiss?: () => void }) {
  const dismiss = () => {
    onDismiss?.();
    return true;
  };
  useAndroidBack(dismiss, onDismiss !== undefined, 'addressed overlay');
  return (
    // Back and Escape also close the overlay; this is only a larger target.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions
    <div
      onClick={onDismiss}
      className="absolute inset-0 z-30 grid animate-enter place-items-center bg-black/50 backdrop-blur-sm"
    >
      <AwaitedPage className="text-white" />
    </div>
  );
}
