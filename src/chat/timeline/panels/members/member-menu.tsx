import { AtSign, Copy, IdCard, MessageCircle, MessageCircleHeart } from 'lucide-react';
import { useContext, useState } from 'react';
import { createPortal } from 'react-dom';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { mentionProfile } from '#src/shell/ui/people/mention-listeners.ts';
import { StatusDialogContext } from '#src/shell/ui/people/status-dialog-context.ts';
import { PointMenu, type PointMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { DROPDOWN_PARTS } from '../moderation/menu-section.tsx';
import { ModerationActionsMenu } from '../moderation/moderation-menu-section.tsx';
import { RolePickerSection } from '../moderation/role-picker-items.tsx';
import { useUserModeration } from '../moderation/use-user-moderation.tsx';

const MESSAGES = messageDescriptorMap({
  mention: { id: 'memberList.mention', defaultMessage: 'Mention' },
  message: { id: 'memberList.message', defaultMessage: 'Message' },
  copyNpub: { id: 'memberList.copyNpub', defaultMessage: 'Copy profile ID' },
  copiedNpub: { id: 'memberList.copiedNpub', defaultMessage: 'Copied profile ID' },
  copyFailed: { id: 'memberList.copyFailed', defaultMessage: 'Copy failed' },
  setStatus: { id: 'memberList.setStatus', defaultMessage: 'Set status' },
  serverIdentity: { id: 'memberList.serverIdentity', defaultMessage: 'Server identity' },
  roles: { id: 'memberList.roles', defaultMessage: 'Roles' },
});

export interface MemberMenuProps {
  readonly menu: PointMenuState;
  readonly pubkey: Pubkey;
  /** The row is the user's own. */
  readonly isOwn: boolean;
  readonly onMessage: ((pubkey: Pubkey) => void) | undefined;
  readonly onEditProfile: (() => void) | undefined;
}

/** The context menu of a member in the list. */
export function MemberMenu({ isOwn, menu, onEditProfile, onMessage, pubkey }: MemberMenuProps) {
  const { formatMessage } = useAppIntl();
  const drawStatusDialog = useContext(StatusDialogContext);
  const [isSettingStatus, setSettingStatus] = useState(false);
  const { actions, dialogs, rolePicker } = useUserModeration(pubkey);
  const npub = safeNpubEncode(pubkey);
  const copy = () =>
    copyText(npub ?? '').then(
      () => void toast({ title: formatMessage(MESSAGES.copiedNpub) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  return (
    <>
      {/* On phones the list is in a sheet that is positioned by a transform, which would displace the menu. */}
      {createPortal(
        <PointMenu menu={menu} className="w-56">
          <DropdownMenuItem onSelect={() => void mentionProfile(pubkey)}>
            <AtSign />
            {formatMessage(MESSAGES.mention)}
          </DropdownMenuItem>
          {!isOwn && onMessage && (
            <DropdownMenuItem onSelect={() => onMessage(pubkey)}>
              <MessageCircle />
              {formatMessage(MESSAGES.message)}
            </DropdownMenuItem>
          )}
          {npub && (
            <DropdownMenuItem onSelect={() => void copy()}>
              <Copy />
              {formatMessage(MESSAGES.copyNpub)}
            </DropdownMenuItem>
          )}
          {isOwn && drawStatusDialog && (
            <DropdownMenuItem onSelect={() => setSettingStatus(true)}>
              <MessageCircleHeart />
              {formatMessage(MESSAGES.setStatus)}
            </DropdownMenuItem>
          )}
          {isOwn && onEditProfile && (
            <DropdownMenuItem onSelect={onEditProfile}>
              <IdCard />
              {formatMessage(MESSAGES.serverIdentity)}
            </DropdownMenuItem>
          )}
          {(rolePicker || actions.length > 0) && <DropdownMenuSeparator />}
          {rolePicker && <RolePickerSection label={formatMessage(MESSAGES.roles)} picker={rolePicker} />}
          <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={actions} />
        </PointMenu>,
        document.body,
      )}
      {dialogs}
      {isSettingStatus && (
        <AskedPart onFailure={() => setSettingStatus(false)}>
          {drawStatusDialog?.({ open: true, onOpenChange: setSettingStatus })}
        </AskedPart>
      )}
    </>
  );
}
