import {
  Bell,
  BellOff,
  Bomb,
  CheckCheck,
  Compass,
  FolderGit2,
  KeyRound,
  LogOut,
  Plus,
  Rocket,
  Shield,
  SlidersVertical,
  UserRoundPlus,
} from 'lucide-react';
import { useState } from 'react';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ColumnMenu, ColumnMenuRow, useColumnMenu } from '#src/shell/ui/panes/column-menu.tsx';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { mayListCommunity } from '#src/community/moderation/listings/use-share-eligibility.ts';
import { openRepositories } from '#src/community/protocol/rules/channel-git.ts';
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
  boost: { id: 'tavrinePage.communityMenu.boost', defaultMessage: 'Boost' },
  shareToDiscover: { id: 'tavrinePage.communityMenu.shareToDiscover', defaultMessage: 'Share to Discover' },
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
  /** Called after navigation, as in the channel list. */
  readonly onSelect: () => void;
}

/** The actions for the community as a whole. Expands below its name. */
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
  const { menu, closeAfter, giveFocusBack } = useColumnMenu(onClose, leaving !== undefined);
  if (leaving === 'leave') return <LeaveCommunityDialog onClose={onClose} />;
  if (leaving === 'dissolve') return <DissolveCommunityDialog onClose={onClose} />;

  const room = tavrineChannelReadKey(communityId);
  const isMuted = isCommunityMuted(room);
  const ask = (question: 'leave' | 'dissolve') => () => {
    giveFocusBack();
    setLeaving(question);
  };
  const goTo = (pane: Parameters<typeof openPane>[0]) => () => {
    // A page that opens takes the focus.
    if (page.view === pane) giveFocusBack();
    openPane(pane);
    onSelect();
    onClose();
  };
  return (
    <ColumnMenu menu={menu}>
      {page.me && !isDissolved && (
        <ColumnMenuRow
          icon={UserRoundPlus}
          text={formatMessage(MESSAGES.invitePeople)}
          onClick={closeAfter(() => openDialog({ kind: 'invite' }))}
        />
      )}
      {/* Shown even if nothing is unread, so that the other items don't move under the pointer. */}
      <ColumnMenuRow
        icon={CheckCheck}
        text={formatMessage(MESSAGES.markAllRead)}
        disabled={byChannel.size === 0}
        onClick={closeAfter(markAllRead)}
      />
      {panes.settings && (
        <ColumnMenuRow icon={SlidersVertical} text={formatMessage(PANE_HEADINGS.settings)} onClick={goTo('settings')} />
      )}
      {panes.projects && page.channels.some((channel) => openRepositories(channel).length > 0) && (
        <ColumnMenuRow icon={FolderGit2} text={formatMessage(PANE_HEADINGS.projects)} onClick={goTo('projects')} />
      )}
      {page.me && !isDissolved && <BoostRow onOpen={closeAfter(() => openDialog({ kind: 'boost' }))} />}
      {mayListCommunity(page.control, page.me) && !isDissolved && (
        <ColumnMenuRow
          icon={Compass}
          text={formatMessage(MESSAGES.shareToDiscover)}
          onClick={closeAfter(() => openDialog({ kind: 'shareToDiscover' }))}
        />
      )}
      {page.can.manageChannels && !isDissolved && (
        <ColumnMenuRow
          icon={Plus}
          text={formatMessage(MESSAGES.createChannel)}
          onClick={closeAfter(() => openDialog({ kind: 'newChannel' }))}
        />
      )}
      {firstPane && <ColumnMenuRow icon={Shield} text={formatMessage(MESSAGES.moderation)} onClick={goTo(firstPane)} />}
      <ColumnMenuRow
        icon={isMuted ? Bell : BellOff}
        text={formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
        onClick={closeAfter(() => toggleCommunityMute(room))}
      />
      <hr className="menu-line border-0" />
      {page.can.ban && !isDissolved && <RotateKeysRow onOpen={closeAfter(() => openDialog({ kind: 'rotateKeys' }))} />}
      <ColumnMenuRow
        destructive
        icon={LogOut}
        text={formatMessage(isDissolved ? MESSAGES.remove : MESSAGES.leave)}
        onClick={ask('leave')}
      />
      {page.me !== undefined && page.me === page.owner && !isDissolved && (
        <ColumnMenuRow destructive icon={Bomb} text={formatMessage(MESSAGES.dissolve)} onClick={ask('dissolve')} />
      )}
    </ColumnMenu>
  );
}

/** Only for listed communities. While loading, it is shown disabled, so that other items don't move. */
function BoostRow({ onOpen }: { readonly onOpen: () => void }) {
  const { formatMessage } = useAppIntl();
  const { isLoading, listings } = useDiscoverListings(useCommunityPage().control);
  if (!isLoading && listings.length === 0) return null;
  return <ColumnMenuRow icon={Rocket} text={formatMessage(MESSAGES.boost)} disabled={isLoading} onClick={onOpen} />;
}

function RotateKeysRow({ onOpen }: { readonly onOpen: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, members } = useCommunityPage();
  const { canRotateKeys } = useModeration(community, members);
  if (!canRotateKeys) return null;
  const text = formatMessage(community?.controlPk ? MESSAGES.rotateKeys : MESSAGES.upgradeSecurity);
  return <ColumnMenuRow destructive icon={KeyRound} text={text} onClick={onOpen} />;
}
