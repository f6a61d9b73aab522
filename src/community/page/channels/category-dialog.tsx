import { Folder, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { nameCategory } from '#src/community/admin/channels/file-channels.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { ActionDialog } from '#src/community/moderation/dialogs/action-dialog.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { CategoryDialog, NamedCategory } from '#src/community/view/page-dialogs.ts';
import { useFileChannels } from './use-file-channels.ts';

const MESSAGES = messageDescriptorMap({
  renameTitle: { id: 'categoryNameDialog.renameTitle', defaultMessage: 'Rename category' },
  newTitle: { id: 'categoryNameDialog.newTitle', defaultMessage: 'New category' },
  renameHeading: { id: 'categoryNameDialog.renameHeading', defaultMessage: 'rename category' },
  newHeading: { id: 'categoryNameDialog.newHeading', defaultMessage: 'new category' },
  nameLabel: { id: 'categoryNameDialog.nameLabel', defaultMessage: 'Category name' },
  namePlaceholder: { id: 'categoryNameDialog.namePlaceholder', defaultMessage: 'e.g. Voice' },
  rename: { id: 'categoryNameDialog.rename', defaultMessage: 'Rename' },
  saveFailed: { id: 'rankedCategory.saveFailed', defaultMessage: "Couldn't save the category" },
  deleteTitle: { id: 'rankedCategory.deleteTitle', defaultMessage: 'Delete {name}?' },
  deleteHeading: { id: 'rankedCategory.deleteHeading', defaultMessage: 'delete {name}?' },
  deleteBody: {
    id: 'rankedCategory.deleteBody',
    defaultMessage: "Its channels stay, outside any category. Deleting a category can't be undone.",
  },
  delete: { id: 'channelCategoryHeading.delete', defaultMessage: 'Delete category' },
  deleteFailed: { id: 'rankedCategory.deleteFailed', defaultMessage: "Couldn't delete the category" },
});
const HINTS = messageDescriptorMap({
  renameRanked: {
    id: 'categoryNameDialog.renameRanked',
    defaultMessage: 'Renames the category for everyone. Its channels and permissions stay as they are.',
  },
  newRanked: {
    id: 'categoryNameDialog.newRanked',
    defaultMessage: 'A heading to group channels under in the sidebar, with permissions its channels can follow.',
  },
  renameMany: {
    id: 'categoryNameDialog.renameMany',
    defaultMessage: 'Renames the category for all {count} channels in it.',
  },
  renameOne: {
    id: 'categoryNameDialog.renameOne',
    defaultMessage: 'A category is only ever the channels naming it, so renaming re-files the channel in it.',
  },
  newDescription: {
    id: 'categoryNameDialog.newDescription',
    defaultMessage: 'A heading to group channels under in the sidebar. It exists for as long as a channel is in it.',
  },
});

const MAX_CHARACTERS = 64;

interface Closing {
  readonly onClose: () => void;
}

/** Renames a category, or asks for the name of a new one for the channels. */
export function CategoryNameDialog({ categoryId, channelIds, name, onClose }: CategoryDialog & Closing) {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { mutateAsync: save } = useCommunityChange(community, nameCategory);
  const fileChannels = useFileChannels();
  const [text, setText] = useState(name);
  const field = useId();
  const next = text.trim();
  const isSame = next === '' || next === name.trim();
  const isNew = name === '';
  const count = channelIds.length;
  // Closes immediately. The list shows the new name once it is stored.
  const submit = () => {
    onClose();
    if (isSame) return;
    if (!control?.rankedRoster) {
      void fileChannels(channelIds, next);
      return;
    }
    save({ channelIds, name: next, ...(categoryId && { categoryId }) }).catch((error: unknown) =>
      toastFailure(formatMessage(MESSAGES.saveFailed), error),
    );
  };
  return (
    <ActionDialog
      tone="primary"
      icon={<Folder />}
      title={formatMessage(isNew ? MESSAGES.newTitle : MESSAGES.renameTitle)}
      heading={formatMessage(isNew ? MESSAGES.newHeading : MESSAGES.renameHeading)}
      description={hint()}
      confirmLabel={formatMessage(isNew ? COMMON_MESSAGES.create : MESSAGES.rename)}
      isRunning={false}
      isConfirmDisabled={isSame}
      onConfirm={submit}
      onClose={onClose}
    >
      <form
        className="grid gap-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <Label htmlFor={field}>{formatMessage(MESSAGES.nameLabel)}</Label>
        <Input
          id={field}
          data-autofocus
          autoComplete="off"
          maxLength={MAX_CHARACTERS}
          placeholder={formatMessage(MESSAGES.namePlaceholder)}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
      </form>
    </ActionDialog>
  );

  function hint(): string {
    if (control?.rankedRoster) return formatMessage(isNew ? HINTS.newRanked : HINTS.renameRanked);
    if (isNew) return formatMessage(HINTS.newDescription);
    return count > 1 ? formatMessage(HINTS.renameMany, { count }) : formatMessage(HINTS.renameOne);
  }
}

export function DeleteCategoryDialog({ categoryId, name, onClose }: NamedCategory & Closing) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { deleteCategory } = useRankedRoles(community);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.deleteFailed));
  const submit = async () => {
    const failure = await run(async () => {
      await deleteCategory({ idHex: categoryId });
    });
    if (failure === undefined) onClose();
  };
  return (
    <ActionDialog
      tone="destructive"
      icon={<Trash2 />}
      title={formatMessage(MESSAGES.deleteTitle, { name })}
      heading={formatMessage(MESSAGES.deleteHeading, { name })}
      description={formatMessage(MESSAGES.deleteBody)}
      confirmLabel={formatMessage(MESSAGES.delete)}
      isCloseDisabled={isRunning}
      onConfirm={() => void submit()}
      {...{ error, isRunning, onClose }}
    />
  );
}
