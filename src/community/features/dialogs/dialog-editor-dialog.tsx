import { MessagesSquare } from 'lucide-react';
import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { uploadEncryptedImage } from '#src/media/encrypted/encrypted-image.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useMessageTools } from '#src/community/view/message-tools.ts';
import type { DialogEditor } from '#src/community/view/page-dialogs.ts';
import { judgePlaces } from '../shared-place.ts';
import { TopicChoice } from '../topics/topic-choice.tsx';
import { useTopics } from '../topics/use-topics.ts';
import { dialogColor } from './bands/dialog-colors.ts';
import { changedFields } from './changed-fields.ts';
import { MAX_TITLE_LENGTH, normalizeDialogTags } from './dialog-entries.ts';
import { DialogImageChoice, type ChosenPicture } from './dialog-image-choice.tsx';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { useDialogLinks } from './use-dialog-links.ts';
import { type DialogInput, useDialogs } from './use-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  selected: {
    id: 'dialogs.selected',
    defaultMessage: '{count, plural, one {# selected message} other {# selected messages}}',
  },
  existing: { id: 'dialogs.existing', defaultMessage: 'Existing dialog' },
  searchExisting: { id: 'dialogs.searchExisting', defaultMessage: 'Search existing dialogs' },
  name: { id: 'dialogs.name', defaultMessage: 'Title' },
  color: { id: 'dialogs.color', defaultMessage: 'Color' },
  failed: {
    id: 'dialogs.failed',
    defaultMessage: 'Could not save the dialog. Check the selected topics and messages, then try again.',
  },
});

/** In the order of `dialogColor`. */
const COLOR_NAMES = Object.values(
  messageDescriptorMap({
    blue: { id: 'dialogs.colorBlue', defaultMessage: 'Blue' },
    orange: { id: 'dialogs.colorOrange', defaultMessage: 'Orange' },
    green: { id: 'dialogs.colorGreen', defaultMessage: 'Green' },
    purple: { id: 'dialogs.colorPurple', defaultMessage: 'Purple' },
    red: { id: 'dialogs.colorRed', defaultMessage: 'Red' },
    turquoise: { id: 'dialogs.colorTurquoise', defaultMessage: 'Turquoise' },
    yellow: { id: 'dialogs.colorYellow', defaultMessage: 'Yellow' },
    indigo: { id: 'dialogs.colorIndigo', defaultMessage: 'Indigo' },
  }),
);

export interface DialogEditorProps extends DialogEditor {
  readonly onClose: () => void;
}

/** Creates a dialog, with or without messages, adds messages to one, or edits its details. */
export function DialogEditorDialog({ dialogId, messages, onClose }: DialogEditorProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const dialogs = useDialogs(community, channels);
  const { choose } = useMessageTools();
  const { openAt } = useDialogLinks();
  const failed = formatMessage(MESSAGES.failed);
  const { error, isRunning, run } = useRun(failed);
  const editing = dialogs.dialogs.find(({ id }) => id === dialogId);
  const existing = !dialogId && messages.length > 0 ? dialogs.dialogs.filter(dialogs.canChange) : [];
  // Saves with the dialog's latest state, as others may have changed it during the upload of the picture.
  const write = useSteady((input: DialogInput): Promise<string | void> =>
    // If the dialog was deleted meanwhile, it isn't created again.
    dialogId ? dialogs.update(dialogId, input) : dialogs.create(input, messages),
  );
  const save = async ({ before, upload, ...fields }: DialogFields) =>
    write(changedFields(before, { ...fields, image: await upload() }));
  const finish = async (action: () => Promise<string | void>) => {
    const failure = await run(async () => {
      const madeId = await action();
      if (!madeId) return;
      choose?.(undefined);
      openAt(madeId);
    });
    if (failure === undefined) onClose();
  };
  const count = editing?.messages.length ?? messages.length;
  const title = formatMessage(
    dialogId ? DIALOG_TEXTS.edit : existing.length > 0 ? DIALOG_TEXTS.title : DIALOG_TEXTS.create,
  );
  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent keepsTyped title={title}>
        <ChromeDialogHeader
          icon={<MessagesSquare />}
          title={title}
          description={count > 0 && formatMessage(MESSAGES.selected, { count })}
        />
        {existing.length > 0 && (
          <ExistingDialogs
            dialogs={existing}
            isRunning={isRunning}
            isLoading={dialogs.isLoading}
            onAdd={(id) =>
              void finish(async () => {
                await dialogs.appendMessages(id, messages);
                return id;
              })
            }
          />
        )}
        <DialogForm
          key={editing?.id}
          editing={editing}
          isRunning={isRunning}
          error={error && failed}
          onClose={onClose}
          onSave={(fields) => void finish(() => save(fields))}
        />
      </ChromeDialogContent>
    </Dialog>
  );
}

type DialogFields = Omit<DialogInput, 'image'> & {
  /** The fields as the form first showed them. */
  readonly before: DialogInput;
  /** Uploads the picture to the media server when the form is saved. */
  readonly upload: () => Promise<EncryptedImageRef | null | undefined>;
};

interface ExistingDialogsProps {
  readonly dialogs: readonly FoldedDialog[];
  readonly isRunning: boolean;
  readonly isLoading: boolean;
  readonly onAdd: (dialogId: string) => void;
}

function ExistingDialogs({ dialogs, isLoading, isRunning, onAdd }: ExistingDialogsProps) {
  const { formatMessage, locale } = useAppIntl();
  const [search, setSearch] = useState('');
  const [chosen, setChosen] = useState<string>();
  const wanted = search.trim().toLocaleLowerCase(locale);
  const shown = dialogs.filter(({ title }) => title.toLocaleLowerCase(locale).includes(wanted));
  return (
    <fieldset disabled={isRunning} className="grid min-w-0 gap-2 border-b border-line pb-4">
      <legend className="mb-1 font-medium">{formatMessage(MESSAGES.existing)}</legend>
      <SearchField placeholder={formatMessage(MESSAGES.searchExisting)} value={search} onChange={setSearch} />
      <div className="frame cut max-h-44 overflow-y-auto rounded-sm p-1">
        <RowBlocks items={shown} rowHeight="2.25rem" rowsStay>
          {({ id, title }) => (
            <li key={id}>
              <button
                type="button"
                aria-pressed={chosen === id}
                onClick={() => setChosen(chosen === id ? undefined : id)}
                className="cut-sm block w-full truncate px-2 py-1.5 text-start hover:bg-wash-2 aria-pressed:bg-primary aria-pressed:text-primary-foreground touch:min-h-11"
              >
                {title}
              </button>
            </li>
          )}
        </RowBlocks>
        {shown.length === 0 && (
          <p className="px-2 py-1.5 text-sm text-muted-foreground">{formatMessage(DIALOG_TEXTS.noResults)}</p>
        )}
      </div>
      <Button
        className="justify-self-end"
        disabled={!chosen || isLoading}
        busy={isRunning}
        onClick={() => chosen && onAdd(chosen)}
      >
        {formatMessage(COMMON_MESSAGES.add)}
      </Button>
    </fieldset>
  );
}

interface DialogFormProps {
  readonly editing: FoldedDialog | undefined;
  readonly isRunning: boolean;
  readonly error: string | undefined;
  readonly onClose: () => void;
  readonly onSave: (fields: DialogFields) => void;
}

function DialogForm({ editing, error, isRunning, onClose, onSave }: DialogFormProps) {
  const { formatMessage } = useAppIntl();
  const { channels, control } = useCommunityPage();
  const judge = control && judgePlaces(channels, control);
  const topics = useTopics().topics.filter(({ id }) => judge?.(id) === 'shared');
  const uploads = useMediaUploads();
  const [before] = useState<Partial<FoldedDialog>>(editing ?? {});
  const [title, setTitle] = useState(before.title ?? '');
  const [tags, setTags] = useState(before.tags?.join(', ') ?? '');
  const [topicIds, setTopicIds] = useState<readonly ChannelId[]>(before.topicIds ?? []);
  const [color, setColor] = useState<number | null>(before.color ?? null);
  const [picture, setPicture] = useState<ChosenPicture>({ image: before.image });
  const upload = async () => {
    if (!picture.file) return picture.image;
    const image = await uploadEncryptedImage(picture.file, uploads);
    if (!image.url) throw new Error('Upload returned no URL');
    // Another attempt doesn't upload it again.
    setPicture({ image });
    return image;
  };
  return (
    <form
      className="grid grid-cols-1 gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (!title.trim() || isRunning) return;
        onSave({ before, title, topicIds, tags: normalizeDialogTags(tags.split(',')), color, upload });
      }}
    >
      <label className="grid gap-1 font-medium">
        {formatMessage(MESSAGES.name)}
        <Input
          value={title}
          required
          maxLength={MAX_TITLE_LENGTH}
          autoComplete="off"
          readOnly={isRunning}
          onChange={(event) => setTitle(event.currentTarget.value)}
        />
      </label>
      <DialogImageChoice picture={picture} disabled={isRunning} onChange={setPicture} />
      <fieldset disabled={isRunning}>
        <legend className="mb-1 font-medium">{formatMessage(MESSAGES.color)}</legend>
        <div className="-mx-1 flex flex-wrap gap-1 touch:-mx-2.5 swipes:max-w-50">
          {COLOR_NAMES.map((name, index) => (
            <button
              key={index}
              type="button"
              aria-label={formatMessage(name)}
              aria-pressed={color === index}
              onClick={() => setColor(color === index ? null : index)}
              className="grid size-8 place-items-center rounded-full aria-pressed:ring-2 aria-pressed:ring-foreground touch:size-11"
            >
              <span className="size-6 rounded-full" style={{ background: dialogColor(index) }} />
            </button>
          ))}
        </div>
      </fieldset>
      <label className="grid gap-1 font-medium">
        {formatMessage(DIALOG_TEXTS.tags)}
        <Input
          value={tags}
          autoComplete="off"
          readOnly={isRunning}
          placeholder={formatMessage(DIALOG_TEXTS.tagsHint)}
          onChange={(event) => setTags(event.currentTarget.value)}
        />
      </label>
      {topics.length > 0 && (
        <TopicChoice topics={topics} chosen={topicIds} onChange={setTopicIds} disabled={isRunning} />
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
      <ChromeDialogFooter>
        <Button variant="ghost" disabled={isRunning} onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button type="submit" variant="primary" busy={isRunning} disabled={!title.trim()}>
          {formatMessage(editing ? COMMON_MESSAGES.save : COMMON_MESSAGES.create)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}
