import { CheckCheck, Hash, Link as LinkIcon } from 'lucide-react';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/dropdown-menu.tsx';
import { toast } from '#src/shell/ui/toast.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useCommunityUnread } from '../state/unread-context.ts';

const MESSAGES = messageDescriptorMap({
  markAsRead: { id: 'channelSidebar.markAsRead', defaultMessage: 'Mark as read' },
  copyId: { id: 'ostrel.copyChannelId', defaultMessage: 'Copy channel ID' },
  copyFailed: { id: 'ostrel.copyFailed', defaultMessage: "Couldn't copy to clipboard" },
});

/** What a right click on a channel offers. */
export function ChannelMenuItems({ channel: { idHex } }: { readonly channel: CommunityChannel }) {
  const { formatMessage } = useAppIntl();
  const { communityId } = useCommunityPage();
  const { byChannel, markRead } = useCommunityUnread();
  const unread = byChannel.get(idHex);
  const copy = (text: string) =>
    copyText(text).then(
      () => void toast({ title: formatMessage(COMMON_MESSAGES.copied) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  return (
    <>
      <DropdownMenuItem disabled={!unread} onSelect={() => unread && markRead(idHex, unread.latest)}>
        <CheckCheck />
        {formatMessage(MESSAGES.markAsRead)}
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={() => void copy(buildShareUrl({ kind: 'tavrine', communityId, channelId: idHex }))}>
        <LinkIcon />
        {formatMessage(COMMON_MESSAGES.copyLink)}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={() => void copy(idHex)}>
        <Hash />
        {formatMessage(MESSAGES.copyId)}
      </DropdownMenuItem>
    </>
  );
}
