import { Bell, BellOff, CheckCheck, LogOut, SlidersVertical, type LucideIcon } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { menuRowClass } from '#src/shell/ui/menu-look.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { PANE_HEADINGS } from '../panes/pane-headings.ts';
import { usePageParts } from '../panes/page-parts.ts';
import { useCommunityUnread } from '../state/unread-context.ts';
import { LeaveCommunityDialog } from './leave-community-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  markAllRead: { id: 'tavrinePage.communityMenu.markAllRead', defaultMessage: 'Mark all as read' },
  mute: { id: 'tavrinePage.communityMenu.mute', defaultMessage: 'Mute community' },
  unmute: { id: 'tavrinePage.communityMenu.unmute', defaultMessage: 'Unmute community' },
  leave: { id: 'tavrinePage.communityMenu.leave', defaultMessage: 'Leave community' },
  remove: { id: 'tavrinePage.communityMenu.remove', defaultMessage: 'Remove community' },
});

/** What the member can do with the community as a whole, now. It unfolds below the name. */
export function CommunityMenu({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { communityId, isDissolved, openPane } = useCommunityPage();
  const { panes } = usePageParts();
  const { byChannel, markAllRead } = useCommunityUnread();
  const { isCommunityMuted, toggleCommunityMute } = useMutes();
  const [isLeaving, setLeaving] = useState(false);
  const { pathname } = useLocation();
  const menu = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  const [openedAt] = useState(pathname);
  useEffect(() => {
    if (pathname !== openedAt) close();
  }, [pathname, openedAt]);
  useEffect(() => (isLeaving ? undefined : watchDismissal(menu, () => close())), [isLeaving]);
  if (isLeaving) return <LeaveCommunityDialog onClose={onClose} />;

  const room = tavrineChannelReadKey(communityId);
  const isMuted = isCommunityMuted(room);
  const closeAfter = (run: () => void) => () => {
    run();
    onClose();
  };
  return (
    <div ref={menu} className="column-wide mb-2 border-b border-line px-2 pb-2">
      {byChannel.size > 0 && (
        <MenuRow icon={CheckCheck} text={formatMessage(MESSAGES.markAllRead)} onClick={closeAfter(markAllRead)} />
      )}
      {panes.settings && (
        <MenuRow
          icon={SlidersVertical}
          text={formatMessage(PANE_HEADINGS.settings)}
          onClick={closeAfter(() => openPane('settings'))}
        />
      )}
      <MenuRow
        icon={isMuted ? Bell : BellOff}
        text={formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
        onClick={closeAfter(() => toggleCommunityMute(room))}
      />
      <hr className="menu-line border-0" />
      <MenuRow
        destructive
        icon={LogOut}
        text={formatMessage(isDissolved ? MESSAGES.remove : MESSAGES.leave)}
        onClick={() => setLeaving(true)}
      />
    </div>
  );
}

/** A press elsewhere, or Escape while nothing above the menu wants it. */
function watchDismissal(menu: RefObject<HTMLElement | null>, dismiss: () => void): Release {
  const stop = new AbortController();
  const { signal } = stop;
  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      // The name above it opens and closes it itself.
      const isOwn =
        target instanceof Element && (menu.current?.contains(target) || target.closest('[aria-expanded=true]'));
      if (!isOwn) dismiss();
    },
    { signal, capture: true },
  );
  document.addEventListener('keydown', (event) => event.key === 'Escape' && !event.defaultPrevented && dismiss(), {
    signal,
  });
  return () => stop.abort();
}

interface MenuRowProps {
  readonly icon: LucideIcon;
  readonly text: string;
  readonly destructive?: boolean;
  readonly onClick: () => void;
}

const MenuRow = ({ destructive, icon: Icon, onClick, text }: MenuRowProps) => (
  <button
    type="button"
    className={menuRowClass({ destructive }, 'hover:bg-wash-2 touch:min-h-11 touch:text-base [&>.lucide]:size-4.5')}
    onClick={onClick}
  >
    <Icon aria-hidden />
    {text}
  </button>
);
