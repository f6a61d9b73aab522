import { Check } from 'lucide-react';
import { memo, useRef, type MouseEvent, type ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { formatDateTime } from '#src/core/time-format.ts';
import { formatAgo } from '#src/core/age-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { tintOf } from '#src/chat/timeline/message/row/name-look.ts';
import type { InviteAttribution } from '#src/community/protocol/guestbook/types.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import { staffTierOf } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { Roster } from '#src/community/protocol/types.ts';
import { describeAttempts, type SuspiciousActor } from '../watchdog/suspicious-actors.ts';
import type { MemberRow } from './member-rows.ts';

const MESSAGES = messageDescriptorMap({
  select: { id: 'membersView.selectMember', defaultMessage: 'Select {name}' },
  you: { id: 'membersView.you', defaultMessage: '(you)' },
  suspicious: { id: 'membersView.suspicious', defaultMessage: 'Suspicious' },
  suspiciousTooltip: {
    id: 'membersView.suspiciousTooltip',
    defaultMessage:
      'Tried to make {attempts} without permission. None of it worked, and nothing in the community changed.',
  },
  owner: { id: 'membersView.owner', defaultMessage: 'Owner' },
  admin: { id: 'membersView.admin', defaultMessage: 'Admin' },
  moderator: { id: 'membersView.mod', defaultMessage: 'Mod' },
  notSeen: { id: 'membersView.notSeen', defaultMessage: 'not seen' },
  seenAgo: { id: 'membersView.seenAgo', defaultMessage: 'seen {ago}' },
  omitted: { id: 'membersView.omittedChip', defaultMessage: 'left out' },
  omittedTooltip: {
    id: 'membersView.leftOutTooltip',
    defaultMessage:
      "Was left out when the community's keys last changed, so they can't read what is written now. It may be a banned person under another name. If you know them and have changed the keys, select them and use Send keys.",
  },
  oldKeys: { id: 'membersView.oldKeysChip', defaultMessage: 'old keys' },
  behindTooltip: {
    id: 'membersView.behindTooltip',
    defaultMessage:
      "Still writes with the community's old keys. Whoever changed the keys can select them and use Send keys to catch them up.",
  },
});
const JOIN = messageDescriptorMap({
  unknown: { id: 'membersView.joinUnknown', defaultMessage: 'join unknown' },
  ago: { id: 'membersView.joinedAgo', defaultMessage: 'joined {ago}' },
  before: { id: 'membersView.joinedBefore', defaultMessage: 'joined earlier' },
  via: { id: 'membersView.via', defaultMessage: 'via {name}' },
  invitedBy: { id: 'membersView.invitedBy', defaultMessage: 'Invited by {name}.' },
  invitedByThrough: {
    id: 'membersView.invitedByThrough',
    defaultMessage: 'Invited by {name} through "{label}".',
  },
  through: {
    id: 'membersView.joinedThrough',
    defaultMessage: 'Joined through an invite link created by {name}.',
  },
  throughLabel: {
    id: 'membersView.joinedThroughLabel',
    defaultMessage: 'Joined through the "{label}" invite link created by {name}.',
  },
});
/** Explains how reliable the join date is. */
const PROVENANCE = messageDescriptorMap({
  join: { id: 'membersView.provenance.join', defaultMessage: 'From their own join.' },
  snapshot: {
    id: 'membersView.provenance.earlier',
    defaultMessage: 'Was already a member by then.',
  },
  claimed: {
    id: 'membersView.provenance.claimed',
    defaultMessage: 'By their own word alone. Anybody with the old keys can say so.',
  },
  observed: {
    id: 'membersView.provenance.observed',
    defaultMessage: 'Unknown. Inferred from activity because no join was observed.',
  },
});

/** Details that narrow lists hide: first how a member joined, then when they were last active. */
const WIDE = 'hidden @min-[29.375rem]:inline';
const MEDIUM = 'hidden @min-[17.5rem]:inline';
/** With very large text, there is only room for the name. */
const SMALL = '@max-[14rem]:hidden';

export interface MemberListItemProps {
  readonly row: MemberRow;
  readonly roster: Roster | undefined;
  readonly suspicion?: SuspiciousActor | undefined;
  readonly selectable: boolean;
  readonly selected: boolean;
  readonly onToggle: (pubkey: Pubkey, range: boolean) => void;
}

/** One member. A click anywhere on the row selects them. */
export const MemberListItem = memo(function MemberListItem(props: MemberListItemProps) {
  'use no memo'; // The compiler would keep times in the previous language.
  const { onToggle, roster, row, selectable, selected, suspicion } = props;
  const { behind, isOwner, isSelf, lastSeenMs, omitted, pubkey } = row;
  const { formatMessage } = useAppIntl();
  const name = useNameOf(pubkey);
  const checkbox = useRef<HTMLButtonElement>(null);
  const toggle = (event: MouseEvent) => {
    if (!selectable) return;
    // Otherwise the whole pane has the focus, and shows a focus ring as soon as shift is held to select a range.
    checkbox.current?.focus({ preventScroll: true });
    onToggle(pubkey, event.shiftKey);
  };
  return (
    // The checkbox inside does the same for the keyboard.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions
    <li
      onClick={toggle}
      onMouseDown={(event) => selectable && event.shiftKey && event.preventDefault()}
      className={cn(
        'flex h-(--row) items-center gap-2.5 rounded-sm px-2 text-sm',
        selectable && 'cursor-pointer',
        selectable && !selected && !suspicion && 'hover:bg-wash',
        selected && !suspicion && 'bg-primary/12 hover:bg-primary/16',
        suspicion &&
          (selected ? 'bg-destructive/20 hover:bg-destructive/24' : 'bg-destructive/8 hover:bg-destructive/12'),
      )}
    >
      {selectable && (
        // The click is handled by the row, which also checks whether shift is held.
        <button
          ref={checkbox}
          type="button"
          role="checkbox"
          aria-checked={selected}
          aria-label={formatMessage(MESSAGES.select, { name })}
          data-state={selected ? 'checked' : 'unchecked'}
          className="checkbox"
        >
          {selected && <Check className="stroke-[2.5]" />}
        </button>
      )}
      <PersonAvatar pubkey={pubkey} className="size-7" />
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        <span className="truncate text-base font-medium">
          <UserName pubkey={pubkey} />
        </span>
        {isSelf && <span className="text-muted-foreground">{formatMessage(MESSAGES.you)}</span>}
        {suspicion && (
          <Chip
            className="text-destructive"
            tip={formatMessage(MESSAGES.suspiciousTooltip, { attempts: describeAttempts(suspicion.attempts) })}
          >
            {formatMessage(MESSAGES.suspicious)}
          </Chip>
        )}
        {isOwner ? <Chip>{formatMessage(MESSAGES.owner)}</Chip> : <StaffChip pubkey={pubkey} roster={roster} />}
      </span>
      <span className="flex flex-none items-center gap-3 text-xs text-muted-foreground">
        <JoinFacts row={row} />
        <span
          className={cn(MEDIUM, 'min-w-20 text-end')}
          data-tip={lastSeenMs > 0 ? formatDateTime(lastSeenMs / 1000) : undefined}
        >
          {lastSeenMs > 0
            ? formatMessage(MESSAGES.seenAgo, { ago: formatAgo(lastSeenMs / 1000) })
            : formatMessage(MESSAGES.notSeen)}
        </span>
        {omitted && <Chip tip={formatMessage(MESSAGES.omittedTooltip)}>{formatMessage(MESSAGES.omitted)}</Chip>}
        {behind && !omitted && (
          <Chip tip={formatMessage(MESSAGES.behindTooltip)}>{formatMessage(MESSAGES.oldKeys)}</Chip>
        )}
      </span>
    </li>
  );
});

interface ChipProps {
  readonly tip?: string | undefined;
  readonly color?: string | undefined;
  readonly className?: string;
  readonly children: ReactNode;
}

const Chip = ({ children, className, color, tip }: ChipProps) => (
  <Pill data-tip={tip} className={cn('flex-none', SMALL, color && 'tinted', className)} style={tintOf(color)}>
    {children}
  </Pill>
);

function StaffChip({ pubkey, roster }: { readonly pubkey: Pubkey; readonly roster: Roster | undefined }) {
  const { formatList, formatMessage } = useAppIntl();
  const tier = roster && staffTierOf(roster, pubkey);
  if (!tier) return null;
  const roles = memberRoles(roster, pubkey).toSorted(compareRoles);
  return (
    <Chip tip={formatList(roles.map(({ name }) => name))} color={roles[0] && roleColorHex(roles[0].color)}>
      <span className="max-w-28 truncate">{roles[0]?.name ?? formatMessage(MESSAGES[tier])}</span>
    </Chip>
  );
}

/** When a member joined, and through whose link. */
function JoinFacts({ row }: { readonly row: MemberRow }) {
  return row.invite ? <InvitedJoin row={row} invite={row.invite} /> : <JoinTime row={row} />;
}

function InvitedJoin({ invite, row }: { readonly row: MemberRow; readonly invite: InviteAttribution }) {
  const { formatMessage } = useAppIntl();
  const name = useNameOf(invite.creator);
  const { label } = invite;
  const [through, invitedBy] = label
    ? [formatMessage(JOIN.throughLabel, { name, label }), formatMessage(JOIN.invitedByThrough, { name, label })]
    : [formatMessage(JOIN.through, { name }), formatMessage(JOIN.invitedBy, { name })];
  return (
    <>
      <span className={cn(WIDE, 'max-w-28 truncate')} data-tip={through}>
        {formatMessage(JOIN.via, { name })}
      </span>
      <JoinTime row={row} invitedBy={invitedBy} />
    </>
  );
}

interface JoinTimeProps {
  readonly row: MemberRow;
  readonly invitedBy?: string;
}

function JoinTime({ invitedBy, row: { joinKind, joinMs } }: JoinTimeProps) {
  'use no memo'; // The compiler would keep times in the previous language.
  const { formatMessage } = useAppIntl();
  const tip = [
    ...(joinMs === undefined ? [] : [formatDateTime(joinMs / 1000)]),
    formatMessage(PROVENANCE[joinKind]),
    ...(invitedBy ? [invitedBy] : []),
  ];
  return (
    <span className={WIDE} data-tip={tip.join('\n')}>
      {joinText()}
    </span>
  );

  function joinText(): string {
    if (joinMs === undefined) return formatMessage(JOIN.unknown);
    if (joinKind === 'snapshot') return formatMessage(JOIN.before);
    return formatMessage(JOIN.ago, { ago: formatAgo(joinMs / 1000) });
  }
}

/** The user's display name as plain text. */
export function useNameOf(pubkey: string | undefined): string {
  const { data } = useAuthor(pubkey);
  return useDisplayName(pubkey, data?.metadata);
}
