import { useContext, useDeferredValue, useMemo, useRef, useState, type ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { NicknamesContext } from '#src/shell/ui/people/people-context.ts';
import { type KnownNames, sortByName } from '#src/chat/timeline/panels/members/member-names.ts';
import { profileMatchesQuery } from '#src/chat/composer/complete/profile-match.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useWasMember } from '../use-was-member.ts';
import { type ChosenFilters, MemberFilters } from './member-filters.tsx';
import { MemberListItem, type MemberListItemProps } from './member-list-item.tsx';
import { filterMemberRows, type MemberRow, type MemberSort, sortMemberRows } from './member-rows.ts';
import { NO_SELECTION, pruneMemberSelection, toggleAllMembers, toggleMemberSelection } from './member-selection.ts';
import { SelectionBar } from './selection-bar.tsx';
import { useMemberProfilesOf, useMemberRows } from './use-member-rows.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'membersView.title', defaultMessage: 'Members' },
  selectAll: { id: 'membersView.selectAllShown', defaultMessage: 'Select all shown' },
  noneObserved: { id: 'membersView.noneObserved', defaultMessage: 'No members observed yet.' },
  noneMatch: { id: 'membersView.noneMatch', defaultMessage: 'No members match.' },
  showAllCount: { id: 'membersView.showAllCount', defaultMessage: 'Show all {count}' },
});
const BANNERS = messageDescriptorMap({
  omitted: {
    id: 'membersView.leftOutBanner',
    defaultMessage:
      '{count, plural, one {# person was left out when the keys last changed. It may be a banned person under another name.} other {# people were left out when the keys last changed. Some may be banned people under other names.}}',
  },
  suspicious: {
    id: 'membersView.suspiciousBanner',
    defaultMessage:
      "{count, plural, one {# member has tried to make changes they aren't allowed to. Nothing worked, but they're worth a look.} other {# members have tried to make changes they aren't allowed to. Nothing worked, but they're worth a look.}}",
  },
  behind: {
    id: 'membersView.behindBanner',
    defaultMessage:
      '{count, plural, one {# member still writes with old keys and may miss new messages.} other {# members still write with old keys and may miss new messages.}}',
  },
  showMembers: { id: 'membersView.showMembers', defaultMessage: 'Back to members' },
  showThem: { id: 'membersView.showThem', defaultMessage: 'Show them' },
  showAll: { id: 'membersView.showAll', defaultMessage: 'Show all' },
});

const MEMBER_ROWS_SHOWN = 150;

const ALL: ChosenFilters = { query: '', role: 'all', inviter: 'all' };

/** The member table with filters and actions. Deferred, so that the previous page disappears in its own frame. */
export function MembersView() {
  return useDeferredValue(true, false) && <MemberTable />;
}

function MemberTable() {
  const { formatMessage, locale } = useAppIntl();
  const { can, control, isDissolved } = useCommunityPage();
  const nicknames = useContext(NicknamesContext);
  const { rows, suspicions } = useMemberRows();
  const [filters, setFilters] = useState(ALL);
  const [sort, setSort] = useState<MemberSort>('role');
  const [special, setSpecial] = useState({ behind: false, suspicious: false, omitted: false });
  const [showsAll, setShowsAll] = useState(false);
  const [selection, setSelection] = useState(NO_SELECTION);
  // Deferred, so that inputs respond immediately and the list follows.
  const { inviter, query, role } = useDeferredValue(filters);
  const order = useDeferredValue(sort);

  const canModerate = can.kick || can.ban;
  // Each step is memoised separately, because there can be thousands of members: typing doesn't sort again, and
  // selecting doesn't filter again.
  const omittedCount = useMemo(() => rows.filter(({ omitted }) => omitted).length, [rows]);
  const showsOmitted = special.omitted && canModerate && omittedCount > 0;
  const base = useMemo(() => rows.filter(({ omitted }) => omitted === showsOmitted), [rows, showsOmitted]);
  const behindCount = useMemo(() => rows.filter(({ behind, omitted }) => behind && !omitted).length, [rows]);
  const suspiciousCount = useMemo(() => rows.filter((row) => row.suspicious && !row.omitted).length, [rows]);
  const profiles = useMemberProfilesOf(useMemo(() => keysOf(base), [base]));
  const names = useMemo((): KnownNames => ({ nicknames, profiles }), [nicknames, profiles]);
  const sortedBy = order === 'name' ? names : undefined;
  const sorted = useMemo(
    () => sortMemberRows(base, order, sortedBy ? nameOrder(keysOf(base), sortedBy, locale) : byNothing),
    [base, locale, order, sortedBy],
  );
  const searchedBy = query ? names : undefined;
  const found = useMemo(
    () =>
      filterMemberRows(sorted, {
        query,
        nameMatch: (pubkey, text) => searchedBy !== undefined && isNamed(searchedBy, pubkey, text),
        ...(role === 'none' ? { noRole: true } : role !== 'all' && { roleIds: [role] }),
        behindOnly: special.behind && !showsOmitted,
        suspiciousOnly: special.suspicious && !showsOmitted,
        omittedOnly: showsOmitted,
        viaInvite: inviter === 'any',
        inviter: inviter === 'any' || inviter === 'all' ? undefined : inviter,
      }),
    [inviter, query, role, searchedBy, showsOmitted, sorted, special],
  );
  const shown = useMemo(() => (showsAll ? found : found.slice(0, MEMBER_ROWS_SHOWN)), [found, showsAll]);
  const shownKeys = useMemo(() => keysOf(shown), [shown]);
  const wasMember = useWasMember();
  // Those who join say by themselves who has invited them, and could name any number of people.
  const inviters = useMemo(
    () =>
      [...new Set(base.flatMap(({ invite }) => invite?.creator ?? []))]
        .filter((pubkey) => wasMember(pubkey as Pubkey))
        .toSorted(),
    [base, wasMember],
  );

  const pruned = pruneMemberSelection(selection, new Set(shownKeys));
  if (pruned !== selection) setSelection(pruned);
  const clear = () => setSelection(NO_SELECTION);
  const toggleSpecial = (name: keyof typeof special) => () => {
    setSpecial({ ...special, [name]: !special[name] });
    clear();
  };
  const selectAll = useRef<HTMLButtonElement>(null);
  const isSelectable = canModerate || (can.manageRoles && !isDissolved);
  const chosen = shown.filter(({ pubkey }) => selection.selected.has(pubkey));
  const item: SharedItemProps = {
    roster: control?.roster,
    selectable: isSelectable,
    onToggle: (pubkey, range) => setSelection((current) => toggleMemberSelection(current, shownKeys, pubkey, range)),
  };
  return (
    <div className="@container flex flex-1 flex-col gap-3">
      <h2 className="text-lg font-semibold">
        {formatMessage(MESSAGES.title)}{' '}
        <span className="font-normal text-muted-foreground">{(rows.length - omittedCount).toLocaleString(locale)}</span>
      </h2>
      {canModerate && omittedCount > 0 && (
        <ToggleBanner
          action={formatMessage(showsOmitted ? BANNERS.showMembers : BANNERS.showThem)}
          onClick={toggleSpecial('omitted')}
        >
          {formatMessage(BANNERS.omitted, { count: omittedCount })}
        </ToggleBanner>
      )}
      {!showsOmitted && suspiciousCount > 0 && (
        <ToggleBanner
          isAlarming
          action={formatMessage(special.suspicious ? BANNERS.showAll : BANNERS.showThem)}
          onClick={toggleSpecial('suspicious')}
        >
          {formatMessage(BANNERS.suspicious, { count: suspiciousCount })}
        </ToggleBanner>
      )}
      {!showsOmitted && behindCount > 0 && (
        <ToggleBanner
          action={formatMessage(special.behind ? BANNERS.showAll : BANNERS.showThem)}
          onClick={toggleSpecial('behind')}
        >
          {formatMessage(BANNERS.behind, { count: behindCount })}
        </ToggleBanner>
      )}
      <MemberFilters
        filters={filters}
        onFilter={(next) => {
          setFilters(next);
          clear();
        }}
        sort={sort}
        onSort={setSort}
        inviters={inviters}
      />
      {/* Receives the focus after a bulk action. Hidden when the list is empty. */}
      <div ref={keepFocusInList} className="self-start empty:hidden">
        {isSelectable && shown.length > 0 && (
          <label className="flex items-center gap-2.5 text-sm text-muted-foreground">
            <Checkbox
              ref={selectAll}
              checked={chosen.length === shown.length || (chosen.length > 0 && 'indeterminate')}
              onCheckedChange={() => setSelection((current) => toggleAllMembers(current, shownKeys))}
            />
            {formatMessage(MESSAGES.selectAll)}
          </label>
        )}
      </div>
      {shown.length === 0 && (
        <p className="m-auto py-8 text-muted-foreground">
          {formatMessage(base.length === 0 ? MESSAGES.noneObserved : MESSAGES.noneMatch)}
        </p>
      )}
      <div className="-mx-2 [--row:2.75rem] touch:[--row:3rem]">
        <RowBlocks items={shown} rowHeight="var(--row)">
          {(row) => (
            <MemberListItem
              key={row.pubkey}
              {...item}
              row={row}
              selected={selection.selected.has(row.pubkey)}
              suspicion={suspicions.get(row.pubkey)}
            />
          )}
        </RowBlocks>
      </div>
      {shown.length < found.length && (
        <Button className="self-center" onClick={() => setShowsAll(true)}>
          {formatMessage(MESSAGES.showAllCount, { count: found.length })}
        </Button>
      )}
      {chosen.length > 0 && isSelectable && <SelectionBar chosen={chosen} heir={selectAll} onClear={clear} />}
    </div>
  );
}

const keysOf = (rows: readonly MemberRow[]): readonly Pubkey[] => rows.map(({ pubkey }) => pubkey);

type SharedItemProps = Pick<MemberListItemProps, 'roster' | 'selectable' | 'onToggle'>;

interface ToggleBannerProps {
  readonly isAlarming?: boolean;
  readonly action: string;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

/** Reports members that need attention, and toggles a filter for them. */
const ToggleBanner = ({ action, children, isAlarming = false, onClick }: ToggleBannerProps) => (
  <div
    className={cn(
      'flex flex-wrap items-center gap-3 rounded-sm px-3 py-2 text-sm',
      isAlarming ? 'bg-destructive/10' : 'bg-wash',
    )}
  >
    <p className="grow basis-40">{children}</p>
    <Button size="small" onClick={onClick}>
      {action}
    </Button>
  </div>
);

function isNamed({ nicknames, profiles }: KnownNames, pubkey: Pubkey, query: string): boolean {
  const metadata = profiles.get(pubkey);
  const isProfile = metadata !== undefined && profileMatchesQuery({ metadata }, query);
  return isProfile || plainLetters(nicknames?.get(pubkey) ?? '').includes(plainLetters(query));
}

const byNothing = () => 0;

function nameOrder(people: readonly Pubkey[], names: KnownNames, locale: string): (a: Pubkey, b: Pubkey) => number {
  const places = new Map(sortByName(people, names, locale).map((pubkey, index) => [pubkey, index]));
  return (a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0);
}
