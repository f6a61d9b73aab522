import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { useModeration } from '../actions/use-moderation.ts';

const MESSAGES = messageDescriptorMap({
  unbanned: { id: 'bannedView.unbanned', defaultMessage: 'Member unbanned' },
  unbannedHint: {
    id: 'bannedView.unbannedDescription',
    defaultMessage: 'They can take part in the community again.',
  },
  failed: { id: 'bannedView.unbanFailed', defaultMessage: "Couldn't unban" },
});

/** Lifts a ban and reports the result. */
export function useUnban({ unban }: Pick<ReturnType<typeof useModeration>, 'unban'>) {
  const { formatMessage } = useAppIntl();
  return async (target: Pubkey): Promise<void> => {
    try {
      await unban({ target });
      toast({ title: formatMessage(MESSAGES.unbanned), description: formatMessage(MESSAGES.unbannedHint) });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
    }
  };
}
