import { useEffect } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForum } from '#src/community/view/forum-channels.ts';
import { openedRumorToEvent } from '#src/community/view/transport/display-events.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useOpenSearch } from '../search/use-open-search.ts';
import { PinnedBar } from './pinned-bar.tsx';
import { useChannelPins } from './use-channel-pins.ts';

const MESSAGES = messageDescriptorMap({
  notLoaded: {
    id: 'tavrinePage.pin.notLoaded',
    defaultMessage: "That message isn't loaded anymore. Scroll to it and try again.",
  },
  pinned: { id: 'tavrinePage.pin.pinned', defaultMessage: 'Pinned' },
  updateFailed: { id: 'tavrinePage.pin.updateFailed', defaultMessage: "Couldn't update pins" },
  unpinFailed: { id: 'tavrinePage.pin.unpinFailed', defaultMessage: "Couldn't unpin" },
  refreshed: {
    id: 'tavrinePage.pin.refreshed',
    defaultMessage: '{count, plural, one {Updated # pin} other {Updated # pins}}',
  },
  current: { id: 'tavrinePage.pin.current', defaultMessage: 'Pins already current' },
});

export interface PinnedMessagesProps {
  /** The loaded messages of the channel. */
  readonly openedById: ReadonlyMap<string, ChannelRow>;
}

/** Provides the pin state for the channel's messages, and shows the pins below the header on request. */
export function PinnedMessages({ openedById }: PinnedMessagesProps) {
  const { formatMessage } = useAppIntl();
  const { openMessage } = useCommunityPage();
  const { canPin, changes, channel, isDark, pin, pins, refresh, unpin } = useChannelPins(openedById);
  const isSearching = useOpenSearch()?.search?.isActive === true;
  const [{ arePinsOpen = false }, setTools] = useChannelTools() ?? [{}, () => {}];

  /** Reports errors in a toast instead of rejecting. */
  const runOrToast = async (title: keyof typeof MESSAGES, act: () => Promise<unknown>) => {
    try {
      await act();
    } catch (error) {
      toastFailure(formatMessage(MESSAGES[title]), error);
    }
  };
  const remove = async (rumorId: EventId) => channel && unpin.mutateAsync({ channel, rumorId });
  const toggle = ({ id }: TimelineMessage) =>
    runOrToast('updateFailed', async () => {
      if (pins.some(({ rumorId }) => rumorId === id)) return remove(id as EventId);
      const row = openedById.get(id);
      if (!row || !channel) throw new Error(formatMessage(MESSAGES.notLoaded));
      await pin.mutateAsync({ channel, row });
      return toast({ title: formatMessage(MESSAGES.pinned) });
    });
  const togglePin = useSteady(canPin ? toggle : undefined);
  const isBlocked = useUserBlockedPredicate();
  const toShow = new Set(useMessagesToShow(pins.map(openedRumorToEvent)).map(({ id }) => id));
  const shown = pins.filter(({ author, rumorId }) => toShow.has(rumorId) && !isBlocked(author));
  const pinnedIds = pins.map(({ rumorId }) => rumorId).join();
  const hasPins = isDark || shown.length > 0;
  useEffect(() => {
    const ids = new Set(pinnedIds.split(','));
    const pinning = { isPinned: (id: string) => ids.has(id), ...(togglePin && { togglePin }) };
    setTools((tools) => ({ ...tools, hasPins, pinning }));
  }, [hasPins, pinnedIds, setTools, togglePin]);

  if (!channel || isForum(channel) || !hasPins || !arePinsOpen || isSearching) return null;
  return (
    <PinnedBar
      pins={shown}
      staleEdits={canPin ? changes.edits.size : 0}
      isRefreshing={refresh.isPending}
      isUnpinning={unpin.isPending}
      onRefresh={() =>
        void runOrToast('updateFailed', async () => {
          const count = await refresh.mutateAsync({ channel, changes });
          toast({ title: formatMessage(count > 0 ? MESSAGES.refreshed : MESSAGES.current, { count }) });
        })
      }
      onJump={(message) => openMessage(channel.idHex, openedRumorToEvent(message))}
      onUnpin={canPin ? (rumorId) => void runOrToast('unpinFailed', () => remove(rumorId)) : undefined}
      onClose={() => setTools((tools) => ({ ...tools, arePinsOpen: false }))}
    />
  );
}
