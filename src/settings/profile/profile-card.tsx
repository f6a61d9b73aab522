import { AtSign, Ellipsis, MessageCircle, UserRound, UserRoundMinus } from 'lucide-react';
import { useContext, useEffect, useEffectEvent, useState, type CSSProperties, type ReactNode } from 'react';
import { useFollowToggle } from '#src/accounts/lists/follows/use-follow-toggle.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseSovraMembership, sovraNameStyle } from '#src/personal/sovra/membership.ts';
import { SovraEffectOverlay } from '#src/personal/sovra/sovra-effect-overlay.tsx';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { useProfileDisplayName, useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { mentionProfile } from '#src/shell/ui/people/mention-listeners.ts';
import type { ProfileCardBodyProps } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { readPronouns } from '#src/chat/timeline/fold/read-pronouns.ts';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';
import { DROPDOWN_PARTS } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { RolePickerSection } from '#src/chat/timeline/panels/moderation/role-picker-items.tsx';
import { ModerationActionsMenu } from '#src/chat/timeline/panels/moderation/moderation-menu-section.tsx';
import { useUserModeration, type UserModeration } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import { CommunityPageContext } from '#src/community/view/community-page.ts';
import { useProfileTheme } from './data/profile-theme.ts';
import { useMessageWay } from './data/use-message-way.ts';
import { usePrefetchProfileStats } from './data/use-prefetch-profile-stats.ts';
import { NpubButton } from './npub-button.tsx';
import { PersonStatus } from '#src/shell/ui/people/person-status.tsx';
import { ProfileBanner } from './profile-banner.tsx';
import { ProfilePicture } from './profile-picture.tsx';
import { SiteLink } from './site-link.tsx';

const MESSAGES = messageDescriptorMap({
  mention: { id: 'profilePreviewCard.mention', defaultMessage: 'Mention' },
  message: { id: 'profilePreviewCard.message', defaultMessage: 'Message' },
  moreActions: { id: 'profilePreviewCard.moreActions', defaultMessage: 'More actions' },
  roles: { id: 'profilePreviewCard.roles', defaultMessage: 'Roles' },
  unfollow: { id: 'profilePreviewCard.unfollow', defaultMessage: 'Unfollow' },
  viewProfile: { id: 'profilePreviewCard.viewProfile', defaultMessage: 'View profile' },
});

const AreasOfPerson = lazyPart(
  'page',
  async () => (await import('#src/community/settings/areas/summary/areas-of-person.tsx')).AreasOfPerson,
);

const loadProfileDialog = lazyModule('elsewhere', () => import('./view/profile-dialog.tsx'));

/** A short overview of a user. */
export function ProfileCard({ onClose, pubkey }: ProfileCardBodyProps) {
  const { data = {} } = useAuthor(pubkey);
  const { event, imeta, metadata } = data;
  const isMe = useCurrentUser().user?.pubkey === pubkey;
  const name = useDisplayName(pubkey, metadata);
  const ownName = useProfileDisplayName(metadata, pubkey);
  const pronouns = readPronouns({ pronouns: metadata?.['pronouns'] });
  const sovra = parseSovraMembership(metadata);
  const { actions, dialogs, rolePicker } = useUserModeration(pubkey);
  const { data: { theme } = {} } = useProfileTheme(pubkey);
  const [hasActed, setActed] = useState(false);
  const leave = useEffectEvent(onClose);
  // The dialog of an action replaces the card. Once it is answered, the card isn't needed any more.
  const isDone = hasActed && !dialogs;
  useEffect(() => {
    if (isDone) leave();
  }, [isDone]);
  return (
    <div
      className={cn(theme && 'in-theme bg-background text-foreground [--popover:var(--background)]')}
      style={theme && (themePaletteCssVars(theme.colors) as CSSProperties)}
    >
      <SovraEffectOverlay effect={sovra?.effect} />
      <ProfileBanner pubkey={pubkey} src={metadata?.banner} imeta={imeta?.banner} />
      <MoreActions {...{ pubkey, actions, rolePicker }} onAct={() => setActed(true)} />
      <div className="grid grid-cols-1 gap-2 px-4 pb-4">
        <ProfilePicture pubkey={pubkey} name={name} className="-mt-9 size-18 ring-popover" onViewed={onClose} />
        <div>
          <h2 className="name flex items-center gap-1.5 text-lg">
            <span className="truncate" {...sovraNameStyle(sovra?.name, 'always')}>
              <UserName pubkey={pubkey} name={name} tags={name === ownName ? event?.tags : []} />
            </span>
            <BotPill metadata={metadata} />
            <SovraPill metadata={metadata} />
          </h2>
          {name !== ownName && (
            <p className="truncate text-sm text-muted-foreground">
              <UserName pubkey={pubkey} name={ownName} tags={event?.tags} />
            </p>
          )}
          {pronouns && <p className="text-sm text-muted-foreground">{pronouns}</p>}
        </div>
        <Roles pubkey={pubkey} />
        <PersonStatus pubkey={pubkey} />
        <NpubButton pubkey={pubkey} />
        {metadata?.about && <p className="line-clamp-4 text-sm wrap-anywhere whitespace-pre-line">{metadata.about}</p>}
        <SeldomPart>
          <AreasOfPerson pubkey={pubkey} />
        </SeldomPart>
        <Ways {...{ pubkey, name: ownName, isMe, onClose }} />
      </div>
      {dialogs}
    </div>
  );
}

interface WaysProps extends ProfileCardBodyProps {
  readonly name: string;
  readonly isMe: boolean;
}

/** Buttons to contact the user and to open their full profile. */
function Ways({ pubkey, name, isMe, onClose }: WaysProps) {
  const { formatMessage } = useAppIntl();
  const openProfile = useOpenProfile();
  const prefetchStats = usePrefetchProfileStats();
  const message = useMessageWay(pubkey);
  const mention = () => {
    if (mentionProfile(pubkey)) onClose();
  };
  const leave = (go: () => void) => () => {
    onClose();
    go();
  };
  return (
    <div className="mt-1 flex flex-wrap gap-2 *:flex-1">
      {message && (
        <WayButton icon={<MessageCircle />} label={formatMessage(MESSAGES.message)} onClick={leave(message)} />
      )}
      {!isMe && <WayButton icon={<AtSign />} label={formatMessage(MESSAGES.mention)} onClick={mention} />}
      <WayButton
        icon={<UserRound />}
        label={formatMessage(MESSAGES.viewProfile)}
        onNear={() => {
          void loadProfileDialog.ahead().catch(() => {}); // Pressing the button loads it again.
          prefetchStats(pubkey);
        }}
        onClick={leave(() => openProfile(pubkey))}
      />
      <SiteLink {...{ pubkey, name }} className="flex-none!" onClick={onClose} />
    </div>
  );
}

interface WayButtonProps {
  readonly icon: ReactNode;
  readonly label: string;
  /** Called when the button is likely to be pressed. */
  readonly onNear?: () => void;
  readonly onClick: () => void;
}

const WayButton = ({ icon, label, onNear, onClick }: WayButtonProps) => (
  <Button onPointerEnter={onNear} onFocus={onNear} onClick={onClick} className="[&>svg]:size-4">
    {icon}
    {label}
  </Button>
);

interface MoreActionsProps extends Pick<UserModeration, 'actions' | 'rolePicker'> {
  readonly pubkey: Pubkey;
  readonly onAct: () => void;
}

/** The moderation actions for the user. */
function MoreActions({ pubkey, actions, onAct, rolePicker }: MoreActionsProps) {
  const { formatMessage } = useAppIntl();
  const { canToggle, isFollowing, isPending, toggle } = useFollowToggle(pubkey);
  const canUnfollow = canToggle && isFollowing;
  if (actions.length === 0 && !canUnfollow && !rolePicker) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          label={formatMessage(MESSAGES.moreActions)}
          className="absolute end-2 top-2 bg-black/50! text-white! hover:bg-black/70!"
        >
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {canUnfollow && (
          <DropdownMenuItem disabled={isPending} onSelect={() => void toggle()}>
            <UserRoundMinus />
            {formatMessage(MESSAGES.unfollow)}
          </DropdownMenuItem>
        )}
        {rolePicker && <RolePickerSection label={formatMessage(MESSAGES.roles)} picker={rolePicker} />}
        <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={actions} onBeforeSelect={onAct} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** The user's roles in the surrounding community. */
function Roles({ pubkey }: { readonly pubkey: Pubkey }) {
  const roster = useContext(CommunityPageContext)?.control?.roster;
  const roles = roster ? memberRoles(roster, pubkey).toSorted(compareRoles) : [];
  if (roles.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-1">
      {roles.map(({ color, name, roleId }) => {
        const tint = roleColorHex(color);
        return (
          <li key={roleId} className="flex max-w-full">
            <Pill title={name} style={{ '--tint': tint } as CSSProperties} className={cn('min-w-0', tint && 'tinted')}>
              <span className="truncate">{name}</span>
            </Pill>
          </li>
        );
      })}
    </ul>
  );
}
