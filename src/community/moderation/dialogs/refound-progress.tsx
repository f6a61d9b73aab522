import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';
import type { RefoundProgress as Progress } from '#src/community/sync/rekey/types.ts';

const STEPS = messageDescriptorMap({
  reading: { id: 'refoundProgress.reading', defaultMessage: "Reading the community's current state…" },
  encrypting: { id: 'refoundProgress.encrypting', defaultMessage: 'Handing the new key to each member…' },
  rolling: { id: 'refoundProgress.rolling', defaultMessage: 'Publishing the new keys…' },
  carrying: { id: 'refoundProgress.carrying', defaultMessage: "Carrying the community's settings over…" },
  guestbook: { id: 'refoundProgress.guestbook', defaultMessage: "Recording who's in the community…" },
  channels: { id: 'refoundProgress.channels', defaultMessage: 'Changing the keys of private channels…' },
  links: { id: 'refoundProgress.links', defaultMessage: 'Updating your invite links…' },
  saving: { id: 'refoundProgress.saving', defaultMessage: 'Saving…' },
});
const COUNTED_STEPS = messageDescriptorMap({
  encrypting: {
    id: 'refoundProgress.encryptingCount',
    defaultMessage: 'Handing the new key to each member ({done} of {total}). Your signer may ask for each one.',
  },
  carrying: {
    id: 'refoundProgress.carryingCount',
    defaultMessage: "Carrying the community's settings over ({done} of {total})…",
  },
  rolling: {
    id: 'refoundProgress.rollingCount',
    defaultMessage: 'Publishing the new keys ({done} of {total})…',
  },
  guestbook: {
    id: 'refoundProgress.guestbookCount',
    defaultMessage: "Recording who's in the community ({done} of {total})…",
  },
  channels: {
    id: 'refoundProgress.channelsCount',
    defaultMessage: 'Changing the keys of private channels ({done} of {total})…',
  },
});

export interface RefoundProgressProps {
  readonly progress?: Progress | undefined;
}

/** The progress of a key change. */
export function RefoundProgress({ progress = { step: 'reading' } }: RefoundProgressProps) {
  const { formatMessage } = useAppIntl();
  const counts = 'total' in progress && progress.total > 0 ? progress : undefined;
  const text = counts
    ? formatMessage(COUNTED_STEPS[counts.step], { done: Math.min(counts.done + 1, counts.total), total: counts.total })
    : formatMessage(STEPS[progress.step]);
  return <ProgressStatusBar label={text} done={counts?.done} total={counts?.total} />;
}
