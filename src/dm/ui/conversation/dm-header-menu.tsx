import { Ban, Flag, LockKeyhole, Search, Timer, UserRound } from 'lucide-react';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { useBlockToggle } from '#src/accounts/lists/mutes/use-block-toggle.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  DM_DISAPPEARING_PRESETS,
  formatDisappearingDuration,
} from '#src/chat/timeline/fold/disappearing/duration-texts.ts';
import { DROPDOWN_PARTS, MenuSection } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { ModerationMenuSection } from '#src/chat/timeline/panels/moderation/moderation-menu-section.tsx';
import { NotifLevelMenu } from '#src/chat/timeline/panels/moderation/notif-level-menu.tsx';
import { ChatHeaderMenuTrigger, useMenuFocus } from '#src/chat/timeline/room/chat-header-menu.tsx';
import { splitPeerKey } from '../../conversation-key.ts';
import type { DmTransportControls } from '../../transport/types.ts';
import { type DmProtocolPref, useDmProtocolPref } from '../../transport/use-dm-protocol-pref.ts';
import type { DmConversationKey } from '../../types.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'dmsPage.searchMessages', defaultMessage: 'Search messages' },
  encryption: { id: 'dmsPage.encryption', defaultMessage: 'Encryption' },
  disappearing: { id: 'dmsPage.disappearing', defaultMessage: 'Disappearing messages' },
  aboutDisappearing: {
    id: 'dmsPage.disappearing.description',
    defaultMessage:
      'New messages in this chat disappear for everyone in it after the time you pick. Anyone here can change it.',
  },
  viewProfile: { id: 'dmsPage.viewProfile', defaultMessage: 'View profile' },
  report: { id: 'dmsPage.reportPerson', defaultMessage: 'Report person' },
  block: { id: 'dmsPage.blockPerson', defaultMessage: 'Block person' },
  unblock: { id: 'dmsPage.unblockPerson', defaultMessage: 'Unblock person' },
});

const PROTOCOLS = messageDescriptorMap({
  auto: { id: 'dmsPage.encryption.auto', defaultMessage: 'Automatic' },
  nip17: { id: 'dmsPage.encryption.nip17', defaultMessage: 'Private' },
  nip04: { id: 'dmsPage.encryption.nip04', defaultMessage: 'Legacy' },
});
const ABOUT_PROTOCOLS: typeof PROTOCOLS = messageDescriptorMap({
  auto: {
    id: 'dmsPage.encryption.autoDescription',
    defaultMessage: 'Private when possible, legacy only if you allow it.',
  },
  nip17: {
    id: 'dmsPage.encryption.nip17Description',
    defaultMessage: "Always fully private; hides that you're talking.",
  },
  nip04: {
    id: 'dmsPage.encryption.nip04Description',
    defaultMessage: "Older encryption; leaks who's talking and when.",
  },
});

export interface DmHeaderMenuProps {
  readonly conversation: DmConversationKey;
  readonly controls: DmTransportControls;
  readonly onSearch: () => void;
  readonly onBlock: () => void;
  readonly onReport: () => void;
}

export function DmHeaderMenu({ controls, conversation, onBlock, onReport, onSearch }: DmHeaderMenuProps) {
  const { formatMessage } = useAppIntl();
  const { dmLevel, setLevel } = useNotificationLevels();
  const self = useCurrentUser().user?.pubkey;
  const peers = splitPeerKey(conversation);
  const peer = peers.length === 1 ? peers[0] : undefined;
  const openProfile = useOpenProfile();
  const { afterClose, onCloseAutoFocus } = useMenuFocus();
  return (
    <DropdownMenu>
      <ChatHeaderMenuTrigger />
      <DropdownMenuContent align="end" className="w-64" onCloseAutoFocus={onCloseAutoFocus}>
        <DropdownMenuItem onSelect={afterClose(onSearch)}>
          <Search aria-hidden />
          {formatMessage(MESSAGES.search)}
        </DropdownMenuItem>
        <NotifLevelMenu level={dmLevel(conversation)} onChange={(level) => setLevel(dmReadKey(conversation), level)} />
        {peer && <EncryptionMenu peer={peer} />}
        {controls.canDm17 && <DisappearingMenu controls={controls} />}
        {peer && (
          <DropdownMenuItem onSelect={() => openProfile(peer)}>
            <UserRound aria-hidden />
            {formatMessage(MESSAGES.viewProfile)}
          </DropdownMenuItem>
        )}
        {peer && peer !== self && (
          <>
            <DropdownMenuSeparator />
            <ModerationMenuSection parts={DROPDOWN_PARTS}>
              <BlockItem pubkey={peer} onBlock={onBlock} />
              <DropdownMenuItem destructive onSelect={onReport}>
                <Flag aria-hidden />
                {formatMessage(MESSAGES.report)}
              </DropdownMenuItem>
            </ModerationMenuSection>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function EncryptionMenu({ peer }: { readonly peer: string }) {
  const { formatMessage } = useAppIntl();
  const protocol = useDmProtocolPref(peer);
  return (
    <MenuSection parts={DROPDOWN_PARTS} icon={LockKeyhole} label={formatMessage(MESSAGES.encryption)} className="w-72">
      <DropdownMenuRadioGroup value={protocol.pref} onValueChange={(next) => protocol.setPref(next as DmProtocolPref)}>
        {(['auto', 'nip17', 'nip04'] as const).map((name) => (
          <DropdownMenuRadioItem key={name} value={name} className="h-auto py-1.5">
            <span className="grid min-w-0">
              {formatMessage(PROTOCOLS[name])}
              <span className="text-xs whitespace-normal text-muted-foreground">
                {formatMessage(ABOUT_PROTOCOLS[name])}
              </span>
            </span>
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </MenuSection>
  );
}

function DisappearingMenu({ controls }: Pick<DmHeaderMenuProps, 'controls'>) {
  const { formatMessage } = useAppIntl();
  const { disappearingTimer, setDisappearingTimer } = controls;
  const title = formatMessage(MESSAGES.disappearing);
  return (
    <MenuSection
      parts={DROPDOWN_PARTS}
      icon={Timer}
      label={disappearingTimer > 0 ? `${title} · ${formatDisappearingDuration(disappearingTimer)}` : title}
      className="w-64"
    >
      <p className="px-2 pt-1 pb-2 text-xs text-muted-foreground">{formatMessage(MESSAGES.aboutDisappearing)}</p>
      <DropdownMenuRadioGroup
        value={String(disappearingTimer)}
        onValueChange={(seconds) => void setDisappearingTimer(Number(seconds))}
      >
        {DM_DISAPPEARING_PRESETS.map(({ label, seconds }) => (
          <DropdownMenuRadioItem key={seconds} value={String(seconds)}>
            {label}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </MenuSection>
  );
}

function BlockItem({ onBlock, pubkey }: { readonly pubkey: string; readonly onBlock: () => void }) {
  const { formatMessage } = useAppIntl();
  const { muted, pending, toggle } = useBlockToggle(pubkey);
  return (
    <DropdownMenuItem
      destructive={!muted}
      disabled={muted && pending}
      onSelect={() => (muted ? void toggle() : onBlock())}
    >
      <Ban aria-hidden />
      {formatMessage(muted ? MESSAGES.unblock : MESSAGES.block)}
    </DropdownMenuItem>
  );
}
