import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';

const MESSAGES = messageDescriptorMap({
  starting: {
    id: 'rankedRolesView.progress.starting',
    defaultMessage: 'Reading the community and waiting for your signer…',
  },
  publishing: {
    id: 'rankedRolesView.progress.publishing',
    defaultMessage: 'Signing and publishing change {done} of {total}…',
  },
});

export interface RankedChangeProgressProps {
  readonly published: number;
  /** 0 until the number of steps is known. */
  readonly planned: number;
}

/** The progress of a change to roles or permissions. */
export function RankedChangeProgress({ planned, published }: RankedChangeProgressProps) {
  const { formatMessage } = useAppIntl();
  // Hidden at first, so that quick changes don't shift the layout.
  if (!useDelayedFlag(true)) return null;
  const label =
    planned > 0
      ? formatMessage(MESSAGES.publishing, { done: Math.min(published + 1, planned), total: planned })
      : formatMessage(MESSAGES.starting);
  return <ProgressStatusBar label={label} done={published} total={planned} />;
}
