import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useRescue } from '#src/community/admin/keys/use-refound.ts';
import type { Community } from '#src/community/protocol/types.ts';

const MESSAGES = messageDescriptorMap({
  notMine: {
    id: 'membersView.keysNotMine',
    defaultMessage:
      '{count, plural, one {Someone else changed the keys once, and only they can send those.} other {Others changed the keys # times, and only they can send those.}}',
  },
  missing: {
    id: 'membersView.keysMissing',
    defaultMessage:
      '{count, plural, one {This device lacks the keys from before # earlier change.} other {This device lacks the keys from before # earlier changes.}}',
  },
  notListed: {
    id: 'membersView.keysNotListed',
    defaultMessage: "They couldn't be added back to the member list. Send keys again shortly.",
  },
  sent: {
    id: 'membersView.keysSent',
    defaultMessage: '{count, plural, one {Sent current keys to # member} other {Sent current keys to # members}}',
  },
  partial: { id: 'membersView.keysPartial', defaultMessage: 'Sent {hops} of {total} keys' },
  failed: { id: 'membersView.keysNotSent', defaultMessage: "Couldn't send keys" },
});

/**
 * Sends the keys that this account has created since to members who missed them, and reports how far those keys reach.
 */
export function useSendKeys(community: Community | undefined) {
  const { formatMessage } = useAppIntl();
  const { isRescuing, rescue } = useRescue(community);
  /** Resolves to whether anything was sent. */
  const sendKeys = async (targets: readonly Pubkey[]): Promise<boolean> => {
    try {
      const report = await rescue({ targets });
      const { hops, missingKeys, notMine, relisted } = report;
      const total = Number(community?.rootEpoch ?? 0n);
      const isWhole = hops === total;
      const notices = [
        ...(notMine > 0 ? [formatMessage(MESSAGES.notMine, { count: notMine })] : []),
        ...(missingKeys > 0 ? [formatMessage(MESSAGES.missing, { count: missingKeys })] : []),
        ...(isWhole && !relisted ? [formatMessage(MESSAGES.notListed)] : []),
      ];
      const partial = hops > 0 ? formatMessage(MESSAGES.partial, { hops, total }) : formatMessage(MESSAGES.failed);
      toast({
        title: isWhole ? formatMessage(MESSAGES.sent, { count: report.targets }) : partial,
        ...(notices.length > 0 && { description: notices.join(' ') }),
        ...(!(isWhole && relisted) && { variant: 'destructive' }),
      });
      return hops > 0;
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
      return false;
    }
  };
  return { sendKeys, isSending: isRescuing };
}
