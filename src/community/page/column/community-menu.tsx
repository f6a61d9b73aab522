import {
  Bell,
  BellOff,
  Bomb,
  CheckCheck,
  KeyRound,
  LogOut,
  Plus,
  Shield,
  SlidersVertical,
  UserRoundPlus,
  type LucideIcon,
} from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { firstModerationPane } from '../moderation/moderation-pane.tsx';
import { PANE_HEADINGS } from '../panes/pane-headings.ts';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { DissolveCommunityDialog } from './dissolve-community-dialog.tsx';
import { LeaveCommunityDialog } from './leave-community-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  markAllRead: { id: 'tavrinePage.communityMenu.markAllRead', defaultMessage: 'Mark all as read' },
  mute: { id: 'tavrinePage.communityMenu.mute', defaultMessage: 'Mute community' },
  unmute: { id: 'tavrinePage.communityMenu.unmute', defaultMessage: 'Unmute community' },
  invitePeople: { id: 'tavrinePage.communityMenu.invitePeople', defaultMessage: 'Invite people' },
  createChannel: { id: 'tavrinePage.communityMenu.createChannel', defaultMessage: 'Create channel' },
  moderation: { id: 'tavrinePage.communityMenu.moderation', defaultMessage: 'Moderation' },
  rotateKeys: { id: 'tavrinePage.communityMenu.rotateKeys', defaultMessage: 'Change community keys' },
  upgradeSecurity: { id: 'tavrinePage.communityMenu.upgradeSecurity', defaultMessage: 'Upgrade security' },
  dissolve: { id: 'tavrinePage.communityMenu.dissolve', defaultMessage: 'Dissolve community' },
  leave: { id: 'tavrinePage.communityMenu.leave', defaultMessage: 'Leave community' },
  remove: { id: 'tavrinePage.communityMenu.remove', defaultMessage: 'Remove community' },
});

export interface CommunityMenuProps {
  readonly onClose: () => void;
  /** A place was chosen, as in the list below. */
  readonly onSelect: () => void;
}

/** What the member can do with the community as a whole, now. It unfolds below the name. */
export function CommunityMenu({ onClose, onSelect }: CommunityMenuProps) {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { communityId, isDissolved, openPane } = page;
  const openDialog = useOpenPageDialog();
  const firstPane = firstModerationPane(page);
  const { panes } = usePageParts();
  const { byChannel, markAllRead } = useCommunityUnread();
  const { isCommunityMuted, toggleCommunityMute } = useMutes();
  const [leaving, setLeaving] = useState<'leave' | 'dissolve'>();
  const { pathname } = useLocation();
  const menu = useRef<HTMLDivElement>(null);
  const [opener] = useState(() => document.activeElement);
  /** The name has the focus again before a dialog asks who had it. */
  const giveFocusBack = () => {
    if (menu.current && opener instanceof HTMLElement) leaveFocusTo(menu.current, opener);
  };
  const close = useEffectEvent(() => {
    giveFocusBack();
    onClose();
  });
  const [openedAt] = useState(pathname);
  useEffect(() => {
    if (pathname !== openedAt) close();
  }, [pathname, openedAt]);
  useEffect(() => (leaving ? undefined : watchDismissal(menu, () => close())), [leaving]);
  useAndroidBack(
    () => {
      giveFocusBack();
      onClose();
      return true;
    },
    !leaving,
    'overlay',
  );
  if (leaving === 'leave') return <LeaveCommunityDialog onClose={onClose} />;
  if (leaving === 'dissolve') return <DissolveCommunityDialog onClose={onClose} />;

  const room = tavrineChannelReadKey(communityId);
  const isMuted = isCommunityMuted(room);
  const closeAfter = (run: () => void) => () => {
    giveFocusBack();
    run();
    onClose();
  };
  const ask = (question: 'leave' | 'dissolve') => () => {
    giveFocusBack();
    setLeaving(question);
  };
  const goTo = (pane: Parameters<typeof openPane>[0]) =>
    closeAfter(() => {
      openPane(pane);
      onSelect();
    });
  return (
    <div ref={menu} className="column-wide mb-2 overflow-y-auto border-b border-line px-2 pb-2">
      {page.me && !isDissolved && (
        <MenuRow
          icon={UserRoundPlus}
          text={formatMessage(MESSAGES.invitePeople)}
          onClick={closeAfter(() => openDialog({ kind: 'invite' }))}
        />
      )}
      {/* Also when nothing is unread: the others must not move under the pointer. */}
      <MenuRow
        icon={CheckCheck}
        text={formatMessage(MESSAGES.markAllRead)}
        disabled={byChannel.size === 0}
        onClick={closeAfter(markAllRead)}
      />
      {panes.settings && (
        <MenuRow icon={SlidersVertical} text={formatMessage(PANE_HEADINGS.settings)} onClick={goTo('settings')} />
      )}
      {page.can.manageChannels && !isDissolved && (
        <MenuRow
          icon={Plus}
          text={formatMessage(MESSAGES.createChannel)}
          onClick={closeAfter(() => openDialog({ kind: 'newChannel' }))}
        />
      )}
      {firstPane && <MenuRow icon={Shield} text={formatMessage(MESSAGES.moderation)} onClick={goTo(firstPane)} />}
      <MenuRow
        icon={isMuted ? Bell : BellOff}
        text={formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
        onClick={closeAfter(() => toggleCommunityMute(room))}
      />
      <hr className="menu-line border-0" />
      {page.can.ban && !isDissolved && <RotateKeysRow onOpen={closeAfter(() => openDialog({ kind: 'rotateKeys' }))} />}
      <MenuRow
        destructive
        icon={LogOut}
        text={formatMessage(isDissolved ? MESSAGES.remove : MESSAGES.leave)}
        onClick={ask('leave')}
      />
      {page.me !== undefined && page.me === page.owner && !isDissolved && (
        <MenuRow destructive icon={Bomb} text={formatMessage(MESSAGES.dissolve)} onClick={ask('dissolve')} />
      )}
    </div>
  );
}

function RotateKeysRow({ onOpen }: { readonly onOpen: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, members } = useCommunityPage();
  const { canRotateKeys } = useModeration(community, members);
  if (!canRotateKeys) return null;
  const text = formatMessage(community?.controlPk ? MESSAGES.rotateKeys : MESSAGES.upgradeSecurity);
  return <MenuRow destructive icon={KeyRound} text={text} onClick={onOpen} />;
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
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

const MenuRow = ({ destructive, disabled = false, icon: Icon, onClick, text }: MenuRowProps) => (
  <button
    type="button"
    disabled={disabled}
    data-disabled={disabled}
    className={menuRowClass({ destructive }, 'hover:bg-wash-2 touch:min-h-11 touch:text-base [&>.lucide]:size-4.5')}
    onClick={onClick}
  >
    <Icon aria-hidden />
    {text}
  </button>
);
