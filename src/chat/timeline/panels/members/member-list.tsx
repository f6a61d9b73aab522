import { ChevronDown, UserRoundPlus, X } from 'lucide-react';
import { useCallback, useMemo, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MEMBER_SECTIONS_COLLAPSED_KEY } from '#src/core/names/storage-keys.ts';
import { useLocalStorage } from '#src/core/use-local-storage.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { roleColorHex } from '../../fold/role-color.ts';
import { tintOf } from '../../message/row/name-look.ts';
import { MemberMenu } from './member-menu.tsx';
import { MemberRow, type CustomRoleBadge } from './member-row.tsx';
import {
  sectionsByPresence,
  sectionsByRole,
  type MemberPresence,
  type MemberSection,
  type RoleSection,
} from './plan-member-sections.ts';
import { useMemberOrder } from './use-member-order.ts';

const MESSAGES = messageDescriptorMap({
  members: { id: 'memberList.members', defaultMessage: 'Members' },
  close: { id: 'memberList.close', defaultMessage: 'Close members' },
  addMembers: { id: 'memberList.addMembers', defaultMessage: 'Add members' },
  search: { id: 'memberList.search', defaultMessage: 'Search members' },
  noMatches: { id: 'memberList.noMatches', defaultMessage: 'No members match “{query}”.' },
  empty: { id: 'memberList.empty', defaultMessage: 'No members to show.' },
  noneVisible: {
    id: 'memberList.noneVisible',
    defaultMessage: 'No visible members. The relay may hide the member list.',
  },
  admins: { id: 'memberList.admins', defaultMessage: 'Admins' },
  online: { id: 'memberList.online', defaultMessage: 'Online' },
  offline: { id: 'memberList.offline', defaultMessage: 'Offline' },
});

const MEMBER_SEARCH_THRESHOLD = 10;
const ROW_HEIGHT = '3rem';

export interface MemberListProps {
  /** Staff, with their role: "owner", "admin" or "moderator". */
  readonly admins: ReadonlyMap<Pubkey, string>;
  /** All other members; may include staff. */
  readonly members: readonly Pubkey[];
  readonly currentUserPubkey?: Pubkey | undefined;
  /** "bot" or "guest", for members who aren't staff. */
  readonly memberRoles?: ReadonlyMap<Pubkey, string>;
  /** Undefined if presence isn't known here. */
  readonly presence?: MemberPresence | undefined;
  /** False if presence is incomplete, so that missing members may still be online. Nobody is then shown as offline. */
  readonly isPresenceWhole?: boolean;
  readonly roleSections?: readonly RoleSection[];
  /** A member's first custom role. */
  readonly badgeOf?: (pubkey: Pubkey) => CustomRoleBadge | undefined;
  readonly onAddMembers?: (() => void) | undefined;
  /** For a list that covers the conversation. */
  readonly onClose?: (() => void) | undefined;
  readonly onMessage?: ((pubkey: Pubkey) => void) | undefined;
  /** Edits the user's own profile in this place, if it has separate profiles. */
  readonly onEditProfile?: (() => void) | undefined;
}

const NO_SECTIONS: readonly RoleSection[] = [];

/** Lists the members with their presence, and a menu of actions for each. */
export function MemberList(props: MemberListProps) {
  const {
    admins,
    currentUserPubkey,
    memberRoles,
    onAddMembers,
    onClose,
    onMessage,
    presence,
    isPresenceWhole = true,
  } = props;
  const { formatMessage } = useAppIntl();
  const [query, setQuery] = useState('');
  const [collapsed, setCollapsed] = useLocalStorage<readonly string[]>(MEMBER_SECTIONS_COLLAPSED_KEY, []);
  // Rows must not move while the user is scrolling: a new order is applied when the list is back at its top.
  const [kept, setKept] = useState<readonly Pubkey[]>();
  const menu = useContextMenuState();
  const [menuPubkey, setMenuPubkey] = useState<Pubkey>();
  const { members, roleSections = NO_SECTIONS } = props;
  const order = useMemberOrder({ admins, members, roleSections, query, kept });
  const { isSearching, known, people, sorted } = order;
  const sections = useMemo(
    () =>
      presence
        ? sectionsByPresence(order, presence, {
            first: formatMessage(MESSAGES.online),
            rest: formatMessage(isPresenceWhole ? MESSAGES.offline : MESSAGES.members),
          })
        : sectionsByRole(order, new Set(admins.keys()), {
            first: formatMessage(MESSAGES.admins),
            rest: formatMessage(MESSAGES.members),
          }),
    [admins, formatMessage, isPresenceWhole, order, presence],
  );
  const scrollTop = useRef(0);
  const scrolledPx = useCallback(() => scrollTop.current, []);
  const openMenu = (event: MouseEvent, pubkey: Pubkey) => {
    setMenuPubkey(pubkey);
    menu.onContextMenu(event);
  };
  const toggle = (id: string) =>
    setCollapsed((ids) => (ids.includes(id) ? ids.filter((each) => each !== id) : [...ids, id]));

  return (
    <aside aria-label={formatMessage(MESSAGES.members)} className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-12 flex-none items-center gap-2 border-b border-chrome-divider px-3 touch:h-13">
        <h2 className="flex-1 font-semibold">{formatMessage(MESSAGES.members)}</h2>
        {onAddMembers && (
          <Button size="small" icon={<UserRoundPlus className="size-4" />} onClick={onAddMembers}>
            {formatMessage(MESSAGES.addMembers)}
          </Button>
        )}
        {onClose && (
          <IconButton label={formatMessage(MESSAGES.close)} onClick={onClose} className="-me-2">
            <X />
          </IconButton>
        )}
      </div>
      {(known.length >= MEMBER_SEARCH_THRESHOLD || query !== '') && (
        <div className="flex-none px-3 py-2">
          <SearchField value={query} onChange={setQuery} placeholder={formatMessage(MESSAGES.search)} />
        </div>
      )}
      <div
        ref={keepFocusInList}
        className="min-h-0 flex-1 overflow-y-auto px-1 pb-3"
        onScroll={({ currentTarget }) => {
          scrollTop.current = currentTarget.scrollTop;
          if (scrollTop.current <= 0) setKept(undefined);
          else if (!kept) setKept(sorted);
        }}
      >
        {isSearching && people.length === 0 && (
          <Note>{formatMessage(MESSAGES.noMatches, { query: query.trim() })}</Note>
        )}
        {!isSearching && people.length === 0 && (
          <UnlessAway>
            <Note>{formatMessage(presence ? MESSAGES.empty : MESSAGES.noneVisible)}</Note>
          </UnlessAway>
        )}
        {sections.map((section) => (
          <Section
            key={section.id}
            section={section}
            isCollapsed={!isSearching && collapsed.includes(section.id)}
            onToggle={() => toggle(section.id)}
          >
            <RowBlocks items={section.members} rowHeight={ROW_HEIGHT}>
              {(pubkey) => (
                <li key={pubkey}>
                  <MemberRow
                    pubkey={pubkey}
                    role={admins.get(pubkey) ?? memberRoles?.get(pubkey)}
                    badge={badgeIn(section, props.badgeOf?.(pubkey))}
                    presence={presence?.get(pubkey) ?? (presence && isPresenceWhole ? 'offline' : undefined)}
                    onMenu={openMenu}
                    scrolledPx={scrolledPx}
                  />
                </li>
              )}
            </RowBlocks>
          </Section>
        ))}
      </div>
      {menuPubkey && (
        <MemberMenu
          menu={menu}
          pubkey={menuPubkey}
          isOwn={menuPubkey === currentUserPubkey}
          onMessage={onMessage}
          onEditProfile={props.onEditProfile}
        />
      )}
    </aside>
  );
}

/** Hides a badge that repeats the section's heading. */
const badgeIn = ({ id, name }: MemberSection, badge: CustomRoleBadge | undefined) =>
  badge?.id === id || badge?.name === name ? undefined : badge;

const Note = ({ children }: { readonly children: ReactNode }) => (
  <p className="px-3 py-4 text-center text-sm text-muted-foreground">{children}</p>
);

interface SectionProps {
  readonly section: MemberSection;
  readonly isCollapsed: boolean;
  readonly onToggle: () => void;
  readonly children: ReactNode;
}

function Section({ children, isCollapsed, onToggle, section: { color = 0, members, name } }: SectionProps) {
  const tint = roleColorHex(color);
  return (
    <section className="pt-2">
      <button
        type="button"
        aria-expanded={!isCollapsed}
        onClick={onToggle}
        style={tintOf(tint)}
        className={cn(
          'caps flex h-7 w-full items-center gap-1 px-2 text-start hover:text-foreground touch:h-11',
          tint && 'tinted',
        )}
      >
        <span className="flex-1 truncate">
          {name} · {members.length}
        </span>
        <ChevronDown aria-hidden className={cn('size-3.5 transition-transform', isCollapsed && '-rotate-90')} />
      </button>
      {!isCollapsed && children}
    </section>
  );
}
