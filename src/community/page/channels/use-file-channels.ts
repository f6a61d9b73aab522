import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { setChannelCategory } from '#src/community/admin/channels/file-channels.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  partialMove: {
    id: 'tavrinePage.category.partialMove',
    defaultMessage: 'Only moved {moved} of {total} channels',
  },
  moveFailed: { id: 'tavrinePage.category.moveFailed', defaultMessage: "Couldn't move the channels" },
});

/** Moves channels into or out of a category, one after another. If it fails, reports how many were moved. */
export function useFileChannels(): (channelIds: readonly ChannelId[], category?: string) => Promise<void> {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: file } = useCommunityChange(community, setChannelCategory);
  return async (channelIds, category) => {
    let moved = 0;
    try {
      for (const channelIdHex of channelIds) {
        await file({ channelIdHex, category });
        moved++;
      }
    } catch (error) {
      const title =
        moved > 0
          ? formatMessage(MESSAGES.partialMove, { moved, total: channelIds.length })
          : formatMessage(MESSAGES.moveFailed);
      toastFailure(title, error);
    }
  };
}
