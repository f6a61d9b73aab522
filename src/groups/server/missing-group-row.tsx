import { CircleHelp, X } from 'lucide-react';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  missingTooltip: {
    id: 'channelSidebar.missingTooltip',
    defaultMessage: 'Not found on this server. It may not support NIP-29 groups, or the channel was deleted.',
  },
  removeMissing: { id: 'channelSidebar.removeMissing', defaultMessage: 'Remove {groupId} from your channel list' },
  removeFailed: { id: 'channelSidebar.removeFailed', defaultMessage: "Couldn't update your channel list" },
});

export interface MissingGroupRowProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
}

/** A channel that the account has joined but that the server doesn't know. */
export function MissingGroupRow({ groupId, relayUrl }: MissingGroupRowProps) {
  const { formatMessage } = useAppIntl();
  const { isPending, mutate } = useUserGroupListMutation();
  const remove = () =>
    mutate(
      { type: 'remove-group', ref: { id: groupId, relay: relayUrl } },
      { onError: (error) => toastFailure(formatMessage(MESSAGES.removeFailed), error) },
    );
  return (
    <div className="flex h-8 items-center gap-2 ps-2 text-muted-foreground touch:h-11">
      <CircleHelp aria-hidden className="opacity-60" />
      <span
        data-tip={formatMessage(MESSAGES.missingTooltip)}
        className="min-w-0 flex-1 truncate font-mono text-sm opacity-60"
      >
        {groupId}
      </span>
      <IconButton
        label={formatMessage(MESSAGES.removeMissing, { groupId })}
        disabled={isPending}
        onClick={remove}
        className="size-7 touch:size-11"
      >
        <X className="size-4" />
      </IconButton>
    </div>
  );
}
