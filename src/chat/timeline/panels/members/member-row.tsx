'use no memo';

import { useQueryClient } from '@tanstack/react-query';
import { Crown, Ellipsis, Rocket } from 'lucide-react';
import { memo, startTransition, useContext, useEffect, useState, type CSSProperties, type MouseEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { parseSovraMembership, sovraFrameStyle, sovraNameStyle } from '#src/personal/sovra/membership.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { spokenName, useAuthorDisplay, useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { PersonStatus } from '#src/shell/ui/people/person-status.tsx';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { NamePlaceholder, UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { roleColorHex } from '../../fold/role-color.ts';
import { PersonAvatar } from '../../message/person-avatar.tsx';
import { BotPill } from '../../message/row/bot-pill.tsx';
import { tintOf } from '../../message/row/name-look.ts';
import { BOOST_TINT, MemberBoostersContext } from './member-boosters.ts';

const MESSAGES = messageDescriptorMap({
  online: { id: 'memberList.online', defaultMessage: 'Online' },
  away: { id: 'memberList.away', defaultMessage: 'Away' },
  booster: { id: 'memberList.booster', defaultMessage: 'Boosting this community' },
  manage: { id: 'memberList.manage', defaultMessage: 'Manage {name}' },
});
const ROLES = messageDescriptorMap({
  owner: { id: 'memberList.role.owner', defaultMessage: 'Owner' },
  admin: { id: 'memberList.role.admin', defaultMessage: 'Admin' },
  mod: { id: 'memberList.role.mod', defaultMessage: 'Mod' },
  moderator: { id: 'memberList.role.moderator', defaultMessage: 'Moderator' },
  agent: { id: 'memberList.role.agent', defaultMessage: 'Agent' },
  guest: { id: 'memberList.role.guest', defaultMessage: 'Guest' },
});

/** A custom role of the community or server. */
export interface CustomRoleBadge {
  readonly id: string;
  readonly name: string;
  readonly color: number;
}

export interface MemberRowProps {
  readonly pubkey: Pubkey;
  /** "owner", "admin", "moderator", "bot" or "guest". */
  readonly role?: string | undefined;
  readonly badge?: CustomRoleBadge | undefined;
  readonly presence?: 'online' | 'away' | 'offline' | undefined;
  readonly onMenu: (event: MouseEvent, pubkey: Pubkey) => void;
  /** The list's scroll position in pixels. */
  readonly scrolledPx: () => number;
}

/** Nobody can read names that move faster than this. */
const RUSH_PX = 200;
const RUSH_MS = 250;

/** A row of the member list. Profiles load only for rows that stay in view, not while thousands scroll past. */
export const MemberRow = memo(function MemberRow(props: MemberRowProps) {
  const { scrolledPx } = props;
  const [isPassing, setPassing] = useState(() => scrolledPx() > 0);
  useEffect(() => {
    if (!isPassing) return undefined;
    let lastPx = scrolledPx();
    const timer = setInterval(() => {
      const px = scrolledPx();
      if (Math.abs(px - lastPx) < RUSH_PX) startTransition(() => setPassing(false));
      lastPx = px;
    }, RUSH_MS);
    return () => clearInterval(timer);
  }, [isPassing, scrolledPx]);
  return isPassing ? <PassingRow {...props} /> : <WholeRow {...props} />;
});

function PassingRow({ presence, pubkey }: MemberRowProps) {
  const metadata = useQueryClient().getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata;
  const name = useDisplayName(pubkey, metadata);
  return (
    <div className="flex min-h-12 items-center gap-2.5 px-2 py-1">
      <span className={cn('size-8 flex-none rounded-full bg-muted', presence === 'offline' && 'opacity-50')} />
      <span className="truncate">{metadata ? name : <NamePlaceholder />}</span>
    </div>
  );
}

/** All rows share the list's one context menu. */
function WholeRow({ badge, onMenu, presence, pubkey, role }: MemberRowProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useAuthor(pubkey);
  const { color, displayName } = useAuthorDisplay(pubkey, data?.metadata);
  const sovra = parseSovraMembership(data?.metadata);
  return (
    <div
      onContextMenu={(event) => onMenu(event, pubkey)}
      className="group/member relative flex min-h-12 items-center gap-2 rounded-sm px-2 py-1 *:not-first:relative *:not-first:flex-none hover:bg-wash touch:pe-0"
    >
      <ProfilePreviewCard pubkey={pubkey}>
        <button type="button" className="flex min-w-0 items-center gap-2.5 text-start after:absolute after:inset-0">
          <span className="relative grid flex-none" {...sovraFrameStyle(sovra?.frame)}>
            <PersonAvatar pubkey={pubkey} className={cn('size-8', presence === 'offline' && 'opacity-50')} />
            {(presence === 'online' || presence === 'away') && (
              <span
                role="img"
                aria-label={formatMessage(MESSAGES[presence])}
                data-state={presence}
                className="presence absolute -end-0.5 -bottom-0.5"
              />
            )}
          </span>
          <span className="min-w-0">
            <span
              className={cn('block w-fit max-w-full truncate', color && 'tinted')}
              style={tintOf(color)}
              {...(!color && sovraNameStyle(sovra?.name, 'twice'))}
            >
              <UserName pubkey={pubkey} name={displayName} />
            </span>
            <span className="block text-xs text-muted-foreground [&_*]:text-xs">
              <PersonStatus pubkey={pubkey} />
            </span>
          </span>
        </button>
      </ProfilePreviewCard>
      <BoosterSign pubkey={pubkey} />
      <MemberBadge role={role} badge={badge} />
      <BotPill metadata={data?.metadata} />
      <SovraPill metadata={data?.metadata} />
      <IconButton
        label={formatMessage(MESSAGES.manage, { name: spokenName(displayName, pubkey) })}
        className="ms-auto size-7 opacity-0 group-hover/member:opacity-100 focus-visible:opacity-100 touch:size-11 touch:opacity-100"
        onClick={(event) => onMenu(event, pubkey)}
      >
        <Ellipsis className="size-4" />
      </IconButton>
    </div>
  );
}

function BoosterSign({ pubkey }: Pick<MemberRowProps, 'pubkey'>) {
  const { formatMessage } = useAppIntl();
  if (!useContext(MemberBoostersContext).has(pubkey)) return null;
  const label = formatMessage(MESSAGES.booster);
  return (
    <span role="img" aria-label={label} data-tip={label} className="tinted" style={BOOST_TINT}>
      <Rocket className="size-3.5" />
    </span>
  );
}

function MemberBadge({ badge, role }: Pick<MemberRowProps, 'badge' | 'role'>) {
  const { formatMessage } = useAppIntl();
  if (role === 'owner') {
    return (
      <span role="img" aria-label={formatMessage(ROLES.owner)} data-tip={formatMessage(ROLES.owner)}>
        <Crown className="size-4" />
      </span>
    );
  }
  if (role === 'admin') return <Pill>{formatMessage(ROLES.admin)}</Pill>;
  if (role === 'moderator') return <Pill data-tip={formatMessage(ROLES.moderator)}>{formatMessage(ROLES.mod)}</Pill>;
  if (badge) {
    const tint = roleColorHex(badge.color);
    return (
      <Pill
        style={{ '--tint': tint } as CSSProperties}
        // The badge shrinks before a long name does.
        className={cn('max-w-24 min-w-8 shrink-99!', tint && 'tinted')}
        data-tip={badge.name}
      >
        <span className="truncate">{badge.name}</span>
      </Pill>
    );
  }
  if (role === 'bot') return <Pill>{formatMessage(ROLES.agent)}</Pill>;
  return role === 'guest' && <Pill>{formatMessage(ROLES.guest)}</Pill>;
}
