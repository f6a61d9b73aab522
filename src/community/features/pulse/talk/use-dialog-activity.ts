import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { activityAmong } from '../../dialogs/dialog-activity.ts';
import type { ActiveDialog } from '../../dialogs/discussions.ts';
import { dialogRefs } from '../../dialogs/load-dialog.ts';
import { useReferredMessages } from '../../dialogs/use-dialog-messages.ts';
import { useKnownDialogs } from '../../dialogs/use-dialogs.ts';
import { channelMessageKeyOf } from '../../topics/topic-moves.ts';

export interface PulseDialogs {
  readonly dialogs: readonly ActiveDialog[];
  /** The given messages and those of the dialogs, without muted and hidden ones. */
  readonly messages: readonly TimelineMessage[];
}

const NOTHING: readonly TimelineMessage[] = [];

/** The activity of dialogs whose messages are all in open channels. */
export function useDialogActivity(
  given: readonly TimelineMessage[],
  isOpen: (channelId: ChannelId) => boolean,
): PulseDialogs {
  const { channels, community } = useCommunityPage();
  const known = useKnownDialogs(community, channels);
  const dialogs = known.dialogs.filter(
    (dialog) => dialogRefs(dialog).every(({ source }) => isOpen(source)) && dialog.topicIds.every(isOpen),
  );
  const referred = useReferredMessages(dialogs.flatMap(dialogRefs)) ?? NOTHING;
  const others = useMessagesToShow(given);
  const activityOf = activityAmong(referred);
  return {
    dialogs: dialogs.map((dialog) => ({ dialog, activity: activityOf(dialog) })),
    messages: [...new Map([...others, ...referred].map((message) => [channelMessageKeyOf(message), message])).values()],
  };
}
