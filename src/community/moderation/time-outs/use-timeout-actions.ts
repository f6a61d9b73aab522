import { ClockFading } from 'lucide-react';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import { useGuestbookModeration } from '#src/community/admin/guestbook/use-guestbook-moderation.ts';
import { isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  timeout: { id: 'tavrinePage.member.timeout', defaultMessage: 'Time out' },
  liftTimeout: { id: 'tavrinePage.member.liftTimeout', defaultMessage: 'Remove timeout' },
  lifted: { id: 'tavrinePage.member.timeoutLifted', defaultMessage: 'Timeout removed' },
  liftFailed: { id: 'tavrinePage.member.liftTimeoutFailed', defaultMessage: "Couldn't remove the timeout" },
});

/** Menu items for a member: time-out, or removing a running one. */
export function useTimeoutActions(community: Community | undefined): (target: Pubkey) => readonly ModerationAction[] {
  const { formatMessage } = useAppIntl();
  const open = useOpenPageDialog();
  const { mayTimeout, timeout, timeouts } = useGuestbookModeration(community);

  const lift = (target: Pubkey) =>
    timeout(target, 0)
      .then(() => toast({ title: formatMessage(MESSAGES.lifted) }))
      .catch((error: unknown) => toastFailure(formatMessage(MESSAGES.liftFailed), error));

  return (target) => {
    if (!mayTimeout(target)) return [];
    const running = timeouts?.get(target);
    const isRunning = running !== undefined && isTimeoutActive(running, nowMs());
    return [
      {
        id: isRunning ? 'lift-timeout' : 'timeout',
        icon: ClockFading,
        label: formatMessage(isRunning ? MESSAGES.liftTimeout : MESSAGES.timeout),
        onSelect: () => (isRunning ? void lift(target) : open({ kind: 'timeout', pubkey: target })),
      },
    ];
  };
}
