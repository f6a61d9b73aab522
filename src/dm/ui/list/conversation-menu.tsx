import { Ban, Copy, PanelLeftClose, PanelLeftOpen, Pin, PinOff, UserRound, X } from 'lucide-react';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { usePinnedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useBlockMutation } from '#src/accounts/lists/mutes/use-block-mutations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isNoteToSelf } from '../../conversation-key.ts';
import { useDmRailPins } from '../../side/use-dm-rail-pins.ts';
import type { ConversationListRow } from './assemble-rows.ts';

const MESSAGES = messageDescriptorMap({
  dismiss: { id: 'dmsPage.row.dismissRequest', defaultMessage: 'Dismiss' },
  block: { id: 'dmsPage.block', defaultMessage: 'Block' },
  blockFailed: { id: 'dmsPage.blockFailed', defaultMessage: "Couldn't block" },
  tryAgain: { id: 'dmsPage.blockFailedRetry', defaultMessage: 'Please try again.' },
  pin: { id: 'dmsPage.row.pin', defaultMessage: 'Pin' },
  unpin: { id: 'dmsPage.row.unpin', defaultMessage: 'Unpin' },
  viewProfile: { id: 'dmsPage.viewProfile', defaultMessage: 'View profile' },
  copyNpub: { id: 'dmsPage.row.copyNpub', defaultMessage: 'Copy profile ID' },
  copied: { id: 'dmsPage.row.copiedNpub', defaultMessage: 'Copied profile ID' },
  copyFailed: { id: 'dmsPage.row.copyFailed', defaultMessage: 'Copy failed' },
  addToRail: { id: 'dmsPage.row.addToRail', defaultMessage: 'Add to rail' },
  removeFromRail: { id: 'dmsPage.row.removeFromRail', defaultMessage: 'Remove from rail' },
  close: { id: 'dmsPage.row.closeDm', defaultMessage: 'Close DM' },
});

export interface ConversationMenuProps {
  readonly row: ConversationListRow;
  readonly isRequest: boolean;
  readonly onClose: (row: ConversationListRow) => void;
}

/** The context menu of a conversation. */
export function ConversationMenu({ isRequest, onClose, row }: ConversationMenuProps) {
  const { formatMessage } = useAppIntl();
  const self = useCurrentUser().user?.pubkey;
  const { isPinned, togglePin } = usePinnedDms();
  const openProfile = useOpenProfile();
  const { key, peers } = row;
  const peer = peers.length === 1 ? peers[0] : undefined;
  if (isRequest) {
    return (
      <>
        <DropdownMenuItem onSelect={() => onClose(row)}>
          <X />
          {formatMessage(MESSAGES.dismiss)}
        </DropdownMenuItem>
        {peer && <BlockItem pubkey={peer} />}
      </>
    );
  }
  return (
    <>
      <DropdownMenuItem onSelect={() => togglePin(key)}>
        {isPinned(key) ? <PinOff /> : <Pin />}
        {formatMessage(isPinned(key) ? MESSAGES.unpin : MESSAGES.pin)}
      </DropdownMenuItem>
      {peer && (
        <DropdownMenuItem onSelect={() => openProfile(peer)}>
          <UserRound />
          {formatMessage(MESSAGES.viewProfile)}
        </DropdownMenuItem>
      )}
      {peer && <CopyNpubItem pubkey={peer} />}
      {peer && <RailItem pubkey={peer} />}
      {!isNoteToSelf(key, self) && (
        <DropdownMenuItem onSelect={() => onClose(row)}>
          <X />
          {formatMessage(MESSAGES.close)}
        </DropdownMenuItem>
      )}
    </>
  );
}

function BlockItem({ pubkey }: { readonly pubkey: string }) {
  const { formatMessage } = useAppIntl();
  const { mutateAsync } = useBlockMutation();
  // Errors are shown as toasts, because the menu has closed before the block list is published.
  const block = () =>
    mutateAsync(pubkey).catch((error: unknown) => {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.blockFailed),
        description: (error instanceof Error && error.message) || formatMessage(MESSAGES.tryAgain),
      });
    });
  return (
    <DropdownMenuItem destructive onSelect={() => void block()}>
      <Ban />
      {formatMessage(MESSAGES.block)}
    </DropdownMenuItem>
  );
}

function RailItem({ pubkey }: { readonly pubkey: string }) {
  const { formatMessage } = useAppIntl();
  const { isOnRail, toggleRail } = useDmRailPins();
  const isThere = isOnRail(pubkey);
  return (
    <DropdownMenuItem onSelect={() => toggleRail(pubkey)}>
      {isThere ? <PanelLeftClose /> : <PanelLeftOpen />}
      {formatMessage(isThere ? MESSAGES.removeFromRail : MESSAGES.addToRail)}
    </DropdownMenuItem>
  );
}

function CopyNpubItem({ pubkey }: { readonly pubkey: string }) {
  const { formatMessage } = useAppIntl();
  const npub = safeNpubEncode(pubkey);
  if (!npub) return null;
  const copy = () =>
    copyText(npub).then(
      () => void toast({ title: formatMessage(MESSAGES.copied) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  return (
    <DropdownMenuItem onSelect={() => void copy()}>
      <Copy />
      {formatMessage(MESSAGES.copyNpub)}
    </DropdownMenuItem>
  );
}
