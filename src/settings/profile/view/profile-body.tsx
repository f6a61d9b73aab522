import {
  BadgeCheck,
  Ellipsis,
  Gift,
  MessageCircle,
  Palette,
  Pencil,
  UserRoundCheck,
  UserRoundPlus,
} from 'lucide-react';
import { Suspense, useContext, useState, type CSSProperties } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useFollowToggle } from '#src/accounts/lists/follows/use-follow-toggle.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useMediaPolicy, useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ThemeDefinition } from '#src/personal/themes/theme-event.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';
import { cssUrlValue } from '#src/shell/theme/theme-appliers.tsx';
import { themeFontFamilyCss } from '#src/shell/theme/theme-fonts.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import { HeldMediaPlaceholder } from '#src/chat/render/content/pictures/held-media-placeholder.tsx';
import { DROPDOWN_PARTS } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { ModerationActionsMenu } from '#src/chat/timeline/panels/moderation/moderation-menu-section.tsx';
import { useUserModeration } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
import { parseSovraMembership, sovraNameStyle } from '#src/personal/sovra/membership.ts';
import { SovraEffectOverlay } from '#src/personal/sovra/sovra-effect-overlay.tsx';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';
import { readPronouns } from '#src/chat/timeline/fold/read-pronouns.ts';
import { sovraGiftMessage, useSovraGift } from '../../sovra/gift/use-sovra-gift.ts';
import { useProfileTheme } from '../data/profile-theme.ts';
import { useMessageWay } from '../data/use-message-way.ts';
import { NpubButton } from '../npub-button.tsx';
import { ProfileBanner } from '../profile-banner.tsx';
import { ProfilePicture } from '../profile-picture.tsx';
import { SiteLink } from '../site-link.tsx';
import { ViewedPicture } from '../viewed-picture.tsx';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';
import { PersonStatus } from '#src/shell/ui/people/person-status.tsx';
import { FollowNumbers } from './follow-numbers.tsx';
import { ProfileDetails } from './profile-details.tsx';

const ProfileSettings = lazyPart(
  'elsewhere',
  async () => (await import('../edit/profile-settings.tsx')).ProfileSettings,
);

const ProfileThemeEditor = lazyPart(
  'elsewhere',
  async () => (await import('../own/profile-theme-editor.tsx')).ProfileThemeEditor,
);

const MESSAGES = messageDescriptorMap({
  editProfile: { id: 'profileDialog.editProfile', defaultMessage: 'Edit profile' },
  editTheme: { id: 'profileDialog.editTheme', defaultMessage: 'Edit theme' },
  message: { id: 'profileDialog.message', defaultMessage: 'Message' },
  follow: { id: 'profileDialog.follow', defaultMessage: 'Follow' },
  following: { id: 'profileDialog.followingButton', defaultMessage: 'Following' },
  moreActions: { id: 'profileDialog.moreActions', defaultMessage: 'More actions' },
  giftSovra: { id: 'profileDialog.giftSovra', defaultMessage: 'Gift OSTREL Sovra' },
  viewBanner: { id: 'profileDialog.viewBanner', defaultMessage: 'View banner' },
});

interface ProfileBodyProps {
  readonly pubkey: Pubkey;
  readonly onClose: () => void;
}

export function ProfileBody({ pubkey }: ProfileBodyProps) {
  const { formatMessage } = useAppIntl();
  const { data = {} } = useAuthor(pubkey);
  const { event, imeta, metadata } = data;
  const isMe = useCurrentUser().user?.pubkey === pubkey;
  const [isBannerViewed, setIsBannerViewed] = useState(false);
  const name = useProfileDisplayName(metadata, pubkey);
  const pronouns = readPronouns({ pronouns: metadata?.['pronouns'] });
  const sovra = parseSovraMembership(metadata);
  const banner = sanitizeMediaUrl(metadata?.banner);
  const { data: { theme } = {} } = useProfileTheme(pubkey);
  const isShown = useContext(ShowAvatarsContext);
  const look = useThemeLook(theme, pubkey);
  const { background, font, titleFont } = theme ?? {};
  const urls = [sanitizeMediaUrl(metadata?.picture), banner, background?.url, font?.url, titleFont?.url];
  const isHeld = urls.some((url) => url && !isShown(url, pubkey));
  return (
    <>
      <SovraEffectOverlay effect={sovra?.effect} />
      <div
        className={cn(
          'h-full overflow-y-auto pb-[calc(1.5rem+env(safe-area-inset-bottom))]',
          theme && 'in-theme bg-background text-foreground',
        )}
        style={look}
      >
        {banner ? (
          <button
            type="button"
            aria-label={formatMessage(MESSAGES.viewBanner)}
            className="block w-full cursor-zoom-in"
            onClick={() => setIsBannerViewed(true)}
          >
            <ProfileBanner pubkey={pubkey} src={banner} imeta={imeta?.banner} className="max-h-72" />
          </button>
        ) : (
          <ProfileBanner src={undefined} imeta={undefined} className="max-h-40" />
        )}
        <div className="px-4 sm:px-6">
          <div className="flex flex-wrap items-end justify-between gap-x-4 gap-y-3">
            <ProfilePicture pubkey={pubkey} name={name} className="-mt-12 size-28 ring-background" />
            <div className="flex flex-wrap items-center gap-2">
              <SiteLink {...{ pubkey, name }} />
              {isMe && <EditThemeButton theme={theme} />}
              {isMe ? <EditButton /> : <PersonActions pubkey={pubkey} />}
            </div>
          </div>
          <div className="mt-3 grid gap-2">
            {isHeld && <HeldMediaPlaceholder kind="image" blocked={false} onLoad={() => revealMedia(pubkey)} />}
            <div>
              <h2 className="name flex items-center gap-2 text-2xl">
                <span className="min-w-0 wrap-anywhere" {...sovraNameStyle(sovra?.name, 'always')}>
                  <UserName pubkey={pubkey} name={name} tags={event?.tags} />
                </span>
                <BotPill metadata={metadata} />
                <SovraPill metadata={metadata} />
              </h2>
              {pronouns && <p className="text-sm text-muted-foreground">{pronouns}</p>}
            </div>
            {metadata?.nip05 && (
              <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
                <BadgeCheck aria-hidden className="size-4 shrink-0" />
                <span className="wrap-anywhere">{metadata.nip05.replace(/^_@/, '')}</span>
              </p>
            )}
            <NpubButton pubkey={pubkey} />
            <FollowNumbers pubkey={pubkey} />
            <PersonStatus pubkey={pubkey} />
            {metadata?.about && (
              <p
                className="max-w-prose wrap-anywhere whitespace-pre-line"
                style={{ fontFamily: 'var(--profile-text-font)' }}
              >
                {metadata.about}
              </p>
            )}
          </div>
          <ProfileDetails pubkey={pubkey} />
        </div>
        {isBannerViewed && banner && (
          <ViewedPicture
            picture={imeta?.banner ?? { url: banner }}
            name={name}
            onClose={() => setIsBannerViewed(false)}
          />
        )}
      </div>
    </>
  );
}

const VEIL = 'hsl(var(--background) / 0.8)';

/** Applies the colours, fonts and background that the profile's owner has chosen. */
function useThemeLook(theme: ThemeDefinition | undefined, pubkey: Pubkey): CSSProperties | undefined {
  const policy = useMediaPolicy();
  const isShown = useContext(ShowAvatarsContext);
  const shown = <File extends { readonly url?: string }>(file: File | undefined) =>
    file?.url && !isShown(file.url, pubkey) ? undefined : file;
  const picture = useDrawableSrc(useProxiedMediaUrl(shown(theme?.background)?.url));
  if (!theme) return undefined;
  const { colors, background } = theme;
  const font = shown(theme.font);
  const titleFont = shown(theme.titleFont ?? theme.font);
  const isTile = background?.mode === 'tile';
  return {
    ...themePaletteCssVars(colors),
    '--theme-name-font': themeFontFamilyCss(titleFont, policy),
    // An uploaded font can make one text look like another, so it is only used for what the owner has written.
    '--profile-text-font': themeFontFamilyCss(font, policy),
    fontFamily: themeFontFamilyCss(font && { family: font.family }, policy),
    ...(picture && {
      // Keeps text readable on any image.
      backgroundImage: `linear-gradient(${VEIL}, ${VEIL}), ${cssUrlValue(picture)}`,
      backgroundPosition: 'center',
      backgroundSize: isTile ? 'auto' : 'cover',
      backgroundRepeat: isTile ? 'repeat' : 'no-repeat',
    }),
  } as CSSProperties;
}

function EditThemeButton({ theme }: { readonly theme: ThemeDefinition | undefined }) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  return (
    <div {...wayTo(ProfileThemeEditor)}>
      <Button icon={<Palette aria-hidden className="size-4" />} onClick={() => setIsOpen(true)}>
        {formatMessage(MESSAGES.editTheme)}
      </Button>
      {isOpen && (
        <AskedPart onFailure={close}>
          <ProfileThemeEditor current={theme} onClose={close} />
        </AskedPart>
      )}
    </div>
  );
}

function EditButton() {
  const { formatMessage } = useAppIntl();
  const [isOpen, setIsOpen] = useState(false);
  const label = formatMessage(MESSAGES.editProfile);
  return (
    <div {...wayTo(ProfileSettings)}>
      <Button variant="primary" icon={<Pencil aria-hidden className="size-4" />} onClick={() => setIsOpen(true)}>
        {label}
      </Button>
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent aria-describedby={undefined} className="sm:max-w-2xl">
          <DialogTitle className="chrome-title pe-8">{label}</DialogTitle>
          <Suspense fallback={<Spinner className="mx-auto my-24 size-5" />}>
            <ProfileSettings />
          </Suspense>
        </DialogContent>
      </Dialog>
    </div>
  );
}

function PersonActions({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  const { canToggle, isFollowing, isPending, toggle } = useFollowToggle(pubkey);
  const { actions, dialogs } = useUserModeration(pubkey);
  const message = useMessageWay(pubkey, { begins: true });
  const { url } = useSovraGift();
  const giveSovra = useMessageWay(pubkey, { begins: true, text: url && sovraGiftMessage(url) });
  const gift = parseSovraMembership(useAuthor(pubkey).data?.metadata) ? undefined : giveSovra;
  return (
    <>
      {message && (
        <Button variant="primary" icon={<MessageCircle aria-hidden className="size-4" />} onClick={message}>
          {formatMessage(MESSAGES.message)}
        </Button>
      )}
      {canToggle && (
        <Button
          icon={
            isFollowing ? (
              <UserRoundCheck aria-hidden className="size-4" />
            ) : (
              <UserRoundPlus aria-hidden className="size-4" />
            )
          }
          busy={isPending}
          onClick={(event) => void toggle(event)}
        >
          {formatMessage(isFollowing ? MESSAGES.following : MESSAGES.follow)}
        </Button>
      )}
      {(actions.length > 0 || gift) && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton label={formatMessage(MESSAGES.moreActions)}>
              <Ellipsis />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {gift && (
              <DropdownMenuItem onSelect={gift}>
                <Gift aria-hidden />
                {formatMessage(MESSAGES.giftSovra)}
              </DropdownMenuItem>
            )}
            {gift && actions.length > 0 && <DropdownMenuSeparator />}
            <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={actions} />
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {dialogs}
    </>
  );
}
