'use no memo';

// The main navigation as icons. All pages share one instance; for phones, see `RailSlot`.
import { Bell, Layers, Mail, MessageCircle, SlidersVertical, TextAlignStart } from 'lucide-react';
import { memo, useContext, type ComponentType } from 'react';
import { createPortal } from 'react-dom';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CONFIGURED_COMMUNITY_ID, HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFormerMembership } from '#src/community/sync/list/use-former-membership.ts';
import { InvitesMark, MessagesMark } from './place-marks.tsx';
import { PAGES, type PageName } from './pages.ts';
import { ServersButton } from './servers-part.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { HOME_ROUTE, MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { RAIL_CHOICE } from '#src/shell/routes/rail-choice.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { Link, useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { railHostElement } from '#src/shell/ui/panes/rail-slot.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { type RailUnread, useRailUnread } from './use-rail-unread.ts';

const UnreadTitle = lazyPart('page', async () => (await import('#src/shell/ui/panes/page-title.ts')).UnreadTitle);
const PeopleOnRail = lazyPart('page', async () => (await import('#src/dm/ui/rail/people-on-rail.tsx')).PeopleOnRail);

const MESSAGES = messageDescriptorMap({
  feed: { id: 'ostrel.feed', defaultMessage: 'Feed' },
  chat: { id: 'ostrel.chat', defaultMessage: 'Chat' },
  topics: { id: 'topics.title', defaultMessage: 'Topics' },
  messages: { id: 'serverRail.directMessages', defaultMessage: 'Direct messages' },
  notifications: { id: 'serverRail.notifications', defaultMessage: 'Notifications' },
  unread: { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' },
});

interface RailItem {
  readonly name: Exclude<keyof typeof MESSAGES, 'unread'>;
  readonly page: PageName;
  readonly target: string;
  readonly icon: ComponentType<{ className?: string }>;
  readonly isCurrent: (path: string) => boolean;
}

const MARK = 'absolute top-1.5 right-1.5 ring-2 ring-chrome-deep';
const TOPICS_ROUTE = `/c/${CONFIGURED_COMMUNITY_ID}/topics`;
const isChat = (path: string) => path.startsWith(MAIN_CHAT_ROUTE);

const ITEMS: readonly RailItem[] = [
  {
    name: 'feed',
    page: 'FeedPane',
    target: HOME_ROUTE,
    icon: TextAlignStart,
    isCurrent: (path) => path.startsWith('/c/') && !path.endsWith('/topics') && !isChat(path),
  },
  { name: 'chat', page: 'TavrinePage', target: MAIN_CHAT_ROUTE, icon: MessageCircle, isCurrent: isChat },
  {
    name: 'topics',
    page: 'TopicsPane',
    target: TOPICS_ROUTE,
    icon: Layers,
    isCurrent: (path) => path.endsWith('/topics'),
  },
  { name: 'messages', page: 'DMsPage', target: '/dm', icon: Mail, isCurrent: (path) => path.startsWith('/dm') },
  {
    name: 'notifications',
    page: 'NotificationsPage',
    target: '/notifications',
    icon: Bell,
    isCurrent: (path) => path === '/notifications' || path === '/invites',
  },
];

export interface ServerRailProps {
  readonly className?: string | undefined;
}

/** In the swipe layout, it is rendered into the page's `RailSlot`. */
export function ServerRail(props: ServerRailProps) {
  const swipes = useSwipeRailLayout();
  const { user } = useCurrentUser();
  if (!user) return null; // All its pages require an account.
  return swipes ? createPortal(<ServerRailNav {...props} />, railHostElement()) : <ServerRailNav {...props} />;
}

/**
 * Unread counts change with every message. This component reads them, so that the icons only render again when a badge
 * changes.
 */
function ServerRailNav(props: ServerRailProps) {
  const isOutside = useFormerMembership(CONFIGURED_COMMUNITY_ID) !== undefined;
  return <RailPlaces {...props} {...useRailUnread()} isOutside={isOutside} />;
}

interface RailPlacesProps extends ServerRailProps, RailUnread {
  /**
   * Whether the user isn't a member any more. Only the entry to the community is then left, in the place of the chat.
   */
  readonly isOutside: boolean;
}

const INSIDE: readonly RailItem['name'][] = ['feed', 'topics'];

const RailPlaces = memo(function RailPlaces({ className, isOutside, ...unread }: RailPlacesProps) {
  const { formatMessage } = useAppIntl();
  const { pathname } = useLocation();
  const dmsDisabled = useSetting('dmsDisabled');
  const marks: { readonly [Name in RailItem['name']]?: number | boolean | undefined } = unread;
  const isThere = ({ name }: RailItem) =>
    !(name === 'messages' && dmsDisabled) && !(isOutside && INSIDE.includes(name));
  return (
    <nav
      aria-label="OSTREL"
      className={cn(
        'flex w-14 flex-none flex-col items-center gap-1 border-r border-chrome-divider bg-chrome-deep pt-[calc(0.5rem+env(safe-area-inset-top))] pb-[calc(0.5rem+env(safe-area-inset-bottom))]',
        className,
      )}
    >
      {ITEMS.filter(isThere).map(({ name, page, target, icon: Icon, isCurrent }) => (
        <Link
          key={name}
          {...wayTo(PAGES[page])}
          to={target}
          state={RAIL_CHOICE}
          data-tip={formatMessage(MESSAGES[name])}
          aria-current={isCurrent(pathname) ? 'page' : undefined}
          className="rail-item cut"
        >
          <Icon className="size-5" />
          <span className="sr-only">{formatMessage(MESSAGES[name])}</span>
          {name === 'messages' && <MessagesMark className={MARK} />}
          {name !== 'messages' && marks[name] ? (
            <UnreadDot label={formatMessage(MESSAGES.unread)} className={MARK} />
          ) : (
            name === 'notifications' && <InvitesMark className={MARK} />
          )}
        </Link>
      ))}
      {HAS_GROUP_PAGES && (
        <LaterPart>
          <ServersButton className="rail-item cut" />
        </LaterPart>
      )}
      {!dmsDisabled && (
        <LaterPart>
          <PeopleOnRail />
        </LaterPart>
      )}
      <SettingsButton />
      <LaterPart>
        <UnreadTitle kind="channels" count={unread.feed ?? 0} />
      </LaterPart>
    </nav>
  );
});

function SettingsButton() {
  const { formatMessage } = useAppIntl();
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const settings = useContext(SettingsOverlayContext);
  const label = formatMessage(COMMON_MESSAGES.settings);
  const isPage = pathname === '/settings';
  const onClick = () => {
    if (settings.open) settings.close();
    else if (isPage) void navigate(HOME_ROUTE);
    else settings.show();
  };
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={label}
      aria-expanded={settings.open || isPage}
      onClick={onClick}
      className="rail-item cut mt-auto"
    >
      <SlidersVertical className="size-5" />
    </button>
  );
}
