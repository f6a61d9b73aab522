import { Pencil, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { renameChannel } from '#src/community/admin/channels/change-channel.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { ActionDialog } from '#src/community/moderation/dialogs/action-dialog.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { deleteTopic } from '#src/community/features/topics/delete-topic.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  rename: { id: 'ostrel.renameChannel', defaultMessage: 'Rename channel' },
  renameDescription: { id: 'ostrel.renameDescription', defaultMessage: 'Choose a new name for "{name}".' },
  name: { id: 'ostrel.channelName', defaultMessage: 'Channel name' },
  renamed: { id: 'ostrel.channelRenamed', defaultMessage: 'Channel renamed' },
  delete: { id: 'ostrel.deleteChannel', defaultMessage: 'Delete channel' },
  confirmDelete: {
    id: 'ostrel.confirmDelete',
    defaultMessage: 'Delete "{name}" for everyone? Deleting a channel cannot be undone.',
  },
  deleted: { id: 'communitySettingsView.channels.deleted', defaultMessage: 'Channel deleted' },
  lastChannel: { id: 'ostrel.lastChannel', defaultMessage: 'The last channel cannot be deleted.' },
  manageDenied: {
    id: 'ostrel.manageDenied',
    defaultMessage: "You don't have permission to manage channels.",
  },
  saveFailed: { id: 'ostrel.saveFailed', defaultMessage: "Couldn't save changes." },
});

export interface ChannelDialogProps {
  readonly channel: CommunityChannel;
  readonly onClose: () => void;
}

export function RenameChannelDialog({ channel: { idHex, name }, onClose }: ChannelDialogProps) {
  const { formatMessage } = useAppIntl();
  const { can, community } = useCommunityPage();
  const { mutateAsync: rename } = useCommunityChange(community, renameChannel);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.saveFailed));
  const [text, setText] = useState(name);
  const field = useId();
  const next = text.trim();
  const isSame = next === '' || next === name;
  const submit = async () => {
    if (isRunning || isSame) return;
    const failure = await run(async () => {
      if (!can.manageChannels) throw new Error(formatMessage(MESSAGES.manageDenied));
      await rename({ channelIdHex: idHex, name: next });
      toast({ title: formatMessage(MESSAGES.renamed) });
    });
    if (failure === undefined) onClose();
  };
  return (
    <ActionDialog
      tone="primary"
      icon={<Pencil />}
      title={formatMessage(MESSAGES.rename)}
      heading={formatMessage(MESSAGES.rename)}
      description={formatMessage(MESSAGES.renameDescription, { name })}
      confirmLabel={formatMessage(isRunning ? COMMON_MESSAGES.saving : COMMON_MESSAGES.save)}
      isConfirmDisabled={isSame}
      isCloseDisabled={isRunning}
      onConfirm={() => void submit()}
      {...{ error, isRunning, onClose }}
    >
      <form
        className="grid gap-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <Label htmlFor={field}>{formatMessage(MESSAGES.name)}</Label>
        <Input
          id={field}
          data-autofocus
          autoComplete="off"
          value={text}
          readOnly={isRunning}
          onChange={(event) => setText(event.currentTarget.value)}
        />
      </form>
    </ActionDialog>
  );
}

export function DeleteChannelDialog({ channel: { idHex, name }, onClose }: ChannelDialogProps) {
  const { formatMessage } = useAppIntl();
  const { can, channel: current, channels, community, openPane, view } = useCommunityPage();
  const { mutateAsync: remove } = useCommunityChange(community, deleteTopic);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.saveFailed));
  const submit = async () => {
    const failure = await run(async () => {
      if (!can.manageChannels) throw new Error(formatMessage(MESSAGES.manageDenied));
      if (channels.length <= 1) throw new Error(formatMessage(MESSAGES.lastChannel));
      await remove({ channelIdHex: idHex });
      if (view === 'channel' && current?.idHex === idHex) openPane('all');
      toast({ title: formatMessage(MESSAGES.deleted) });
    });
    if (failure === undefined) onClose();
  };
  return (
    <ActionDialog
      tone="destructive"
      icon={<Trash2 />}
      title={formatMessage(MESSAGES.delete)}
      heading={formatMessage(MESSAGES.delete)}
      description={formatMessage(MESSAGES.confirmDelete, { name })}
      confirmLabel={formatMessage(isRunning ? COMMON_MESSAGES.saving : MESSAGES.delete)}
      isCloseDisabled={isRunning}
      onConfirm={() => void submit()}
      {...{ error, isRunning, onClose }}
    />
  );
}
