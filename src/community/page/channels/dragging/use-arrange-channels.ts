import { useRef } from 'react';
import { sleep } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { arrangeChannels } from '#src/community/admin/channels/arrange-channels.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { categoryKey } from '#src/community/sync/channels/channel-categories.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import {
  applyPendingLayout,
  type ChannelDropTarget,
  channelLayoutSnapshot,
  layoutChangesForMove,
  moveChannelInLayout,
  pendingLayoutOf,
} from './channel-layout.ts';

const FAILED = messageDescriptor({
  id: 'tavrinePage.channel.rearrangeFailed',
  defaultMessage: "Couldn't rearrange the channels",
});
/** How long screens need to load the stored order. */
const SETTLE_MS = 500;

/** Applies a pending order to the channels. */
export type Arrange = (channels: readonly CommunityChannel[]) => readonly CommunityChannel[];

/**
 * Moves a channel in the list. Shows the new order immediately through `setArrange`, and reverts it if it can't be
 * stored.
 */
export function useArrangeChannels(
  list: readonly CommunityChannel[],
  setArrange: (arrange: Arrange | undefined) => void,
): (idHex: ChannelId, target: ChannelDropTarget) => void {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const { mutateAsync: publish } = useCommunityChange(community, arrangeChannels);
  const newest = useRef(0);

  return (idHex, { category: key, index, newCategory }) => {
    if (newCategory) {
      openDialog({ kind: 'nameCategory', name: '', channelIds: [idHex] });
      return;
    }
    const isRanked = control?.rankedRoster === true;
    const nameOf = (id: string) => {
      const category = control?.categories?.get(id);
      return category && (category.name || id.slice(0, 8));
    };
    const category = isRanked
      ? key
      : list.find((channel) => channel.category && categoryKey(channel.category) === key)?.category;
    const before = channelLayoutSnapshot(list, isRanked);
    const after = moveChannelInLayout(before, idHex, index, category);
    const changes = layoutChangesForMove(before, after, idHex, isRanked);
    if (changes.length === 0) return;

    const pending = pendingLayoutOf(after);
    const turn = ++newest.current;
    setArrange((channels) => applyPendingLayout(channels, pending, isRanked ? nameOf : undefined));
    // Each move depends on the previous ones.
    void runSerialByKey(`arrange ${community?.idHex}`, () => publish(changes))
      .then(
        () => sleep(SETTLE_MS),
        (error: unknown) => {
          toastFailure(formatMessage(FAILED), error);
        },
      )
      .then(() => turn === newest.current && setArrange(undefined));
  };
}
