import { CircleAlert, ImagePlus, Plus, SmilePlus } from 'lucide-react';
import { useId, useRef, useState, type DragEvent, type ReactNode, type Ref } from 'react';
import { evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { useListAccess } from '#src/accounts/lists/own/use-list-access.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { useUploadProfileImage } from '#src/media/upload/use-upload-file.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCopyEventLink } from '../../links/use-copy-event-link.ts';
import { collectDroppedFiles } from './dropped-files.ts';
import { EmojiRows } from './emoji-rows.tsx';
import { draftOfPack, findShortcodeFaults, shortcodeFromFileName, type PackDraft, type PackRow } from './pack-draft.ts';
import { publishEmojiPack } from './publish-emoji-pack.ts';
import { packAddress, useChangeEmojiList, useRememberPack } from './use-emoji-list.ts';

const MESSAGES = messageDescriptorMap({
  edit: { id: 'emojiPackDialog.editTitle', defaultMessage: 'Edit emoji pack' },
  create: { id: 'emojiPackDialog.createTitle', defaultMessage: 'Create emoji pack' },
  intro: {
    id: 'emojiPackDialog.intro',
    defaultMessage: 'Upload images, give each a shortcode, and publish a pack anyone can add.',
  },
  packIcon: { id: 'emojiPackDialog.packIcon', defaultMessage: 'Pack icon' },
  packName: { id: 'emojiPackDialog.packName', defaultMessage: 'Pack name' },
  namePlaceholder: { id: 'emojiPackDialog.namePlaceholder', defaultMessage: 'My emoji pack' },
  description: { id: 'emojiPackDialog.descriptionOptional', defaultMessage: 'Description <opt>optional</opt>' },
  descriptionPlaceholder: { id: 'emojiPackDialog.descriptionPlaceholder', defaultMessage: "What's in this pack?" },
  emojis: { id: 'emojiPackDialog.emojis', defaultMessage: 'Emojis' },
  addMore: { id: 'emojiPackDialog.addMore', defaultMessage: 'Add more' },
  addImages: { id: 'emojiPackDialog.addImages', defaultMessage: 'Add emoji images' },
  dropHint: {
    id: 'emojiPackDialog.dropHint',
    defaultMessage: 'Drop images or a folder here, or click to browse. PNG, GIF or WebP.',
  },
  addToMine: { id: 'emojiPackDialog.addToMine', defaultMessage: 'Add to my emojis' },
  update: { id: 'emojiPackDialog.updatePack', defaultMessage: 'Update pack' },
  publish: { id: 'emojiPackDialog.publishPack', defaultMessage: 'Publish pack' },
  noImages: { id: 'emojiPackDialog.noImages', defaultMessage: 'No images found' },
  uploadFailed: { id: 'emojiPackDialog.uploadFailed', defaultMessage: 'Upload failed' },
  iconUploadFailed: { id: 'emojiPackDialog.iconUploadFailed', defaultMessage: 'Icon upload failed' },
  publishing: { id: 'emojiPackDialog.publishing', defaultMessage: 'Publishing…' },
  uploading: {
    id: 'emojiPackDialog.uploadingImages',
    defaultMessage: 'Uploading {count, plural, one {# image} other {# images}}…',
  },
  missing: { id: 'emojiPackDialog.missingShortcode', defaultMessage: 'Every emoji needs a shortcode.' },
  doubled: {
    id: 'emojiPackDialog.duplicateShortcode',
    defaultMessage: 'Two emojis share a shortcode. Make each one unique.',
  },
  giveName: { id: 'emojiPackDialog.giveName', defaultMessage: 'Give the pack a name.' },
  addImage: { id: 'emojiPackDialog.addImage', defaultMessage: 'Add at least one image.' },
  editHint: {
    id: 'emojiPackDialog.editHint',
    defaultMessage: 'Everyone who added this pack will get the changes.',
  },
  publicHint: {
    id: 'emojiPackDialog.publicHint',
    defaultMessage: 'Anyone will be able to find and add this pack.',
  },
  published: { id: 'emojiPackDialog.packPublished', defaultMessage: 'Emoji pack published' },
  updated: { id: 'emojiPackDialog.packUpdated', defaultMessage: 'Emoji pack updated' },
  added: { id: 'emojiPackDialog.addedToEmojis', defaultMessage: '{name} was added to your emojis' },
  notAdded: { id: 'emojiPackDialog.publishedNotAdded', defaultMessage: 'Published, but not added to your emojis' },
  listFailed: { id: 'emojiPackDialog.listUpdateFailed', defaultMessage: "Couldn't update your emoji list." },
  updateFailed: { id: 'emojiPackDialog.updateFailed', defaultMessage: "Couldn't update pack" },
  publishFailed: { id: 'emojiPackDialog.publishFailed', defaultMessage: "Couldn't publish pack" },
  publishingFailed: { id: 'emojiPackDialog.publishingFailed', defaultMessage: 'Publishing failed.' },
  copyPackLink: { id: 'emojiPackDialog.copyLink', defaultMessage: 'Copy emoji pack link' },
});

const MAX_NAME_CHARS = 60;
const MAX_DESCRIPTION_CHARS = 280;

export interface EmojiPackDialogProps {
  /** One of the account's own packs. */
  readonly editing?: Rumor | undefined;
  readonly onClose: () => void;
}

const newRowId = () => crypto.randomUUID();
const isImage = ({ type }: File) => type.startsWith('image/');

/** Creates or edits an emoji pack. Open while it is mounted. */
export function EmojiPackDialog({ editing, onClose }: EmojiPackDialogProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const [draft, setDraft] = useState<PackDraft>(() => draftOfPack(editing, newRowId));
  const [isIconUploading, setIsIconUploading] = useState(false);
  const [isDraggedOver, setIsDraggedOver] = useState(false);
  const [addsToMine, setAddsToMine] = useState(true);
  const nameField = useRef<HTMLInputElement>(null);
  const iconChooser = useRef<HTMLInputElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const { upload } = useUploadProfileImage();
  const { publish, isPublishing } = usePublishPack(editing);

  const change = (part: Partial<PackDraft>) => setDraft((current) => ({ ...current, ...part }));
  const changeRows = (edit: (rows: readonly PackRow[]) => readonly PackRow[]) =>
    setDraft((current) => ({ ...current, rows: edit(current.rows) }));

  const addImage = async (file: File) => {
    const row = { id: newRowId(), shortcode: shortcodeFromFileName(file.name), url: '' };
    changeRows((rows) => [...rows, row]);
    try {
      const { url } = await upload(file);
      changeRows((rows) => rows.map((each) => (each.id === row.id ? { ...each, url } : each)));
    } catch {
      changeRows((rows) => rows.filter((each) => each.id !== row.id));
      toast({ variant: 'destructive', title: formatMessage(MESSAGES.uploadFailed), description: file.name });
    }
  };
  const addFiles = (files: readonly File[]) => {
    const images = files.filter(isImage);
    if (images.length === 0) toast({ variant: 'destructive', title: formatMessage(MESSAGES.noImages) });
    for (const image of images) void addImage(image);
  };
  const setIcon = async (file: File) => {
    setIsIconUploading(true);
    try {
      change({ icon: (await upload(file)).url });
    } catch {
      toast({ variant: 'destructive', title: formatMessage(MESSAGES.iconUploadFailed), description: file.name });
    }
    setIsIconUploading(false);
  };
  const dropArea = {
    onDragOver: (event: DragEvent) => {
      event.preventDefault();
      setIsDraggedOver(true);
    },
    onDragLeave: () => setIsDraggedOver(false),
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      setIsDraggedOver(false);
      void collectDroppedFiles(event.dataTransfer).then(addFiles);
    },
  };

  const { name, description, icon, rows } = draft;
  const ready = rows.filter(({ url }) => url).length;
  const uploading = rows.length - ready + Number(isIconUploading);
  const { missing, doubled } = findShortcodeFaults(rows);
  const hasFaults = missing.size > 0 || doubled.size > 0;
  const canPublish = name.trim() !== '' && ready > 0 && uploading === 0 && !hasFaults;
  const status = () => {
    if (isPublishing) return formatMessage(MESSAGES.publishing);
    if (uploading > 0) return formatMessage(MESSAGES.uploading, { count: uploading });
    if (missing.size > 0) return formatMessage(MESSAGES.missing);
    if (doubled.size > 0) return formatMessage(MESSAGES.doubled);
    if (!name.trim()) return formatMessage(MESSAGES.giveName);
    if (ready === 0) return formatMessage(MESSAGES.addImage);
    return formatMessage(editing ? MESSAGES.editHint : MESSAGES.publicHint);
  };

  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent
        title={formatMessage(editing ? MESSAGES.edit : MESSAGES.create)}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          nameField.current?.focus();
        }}
      >
        <ChromeDialogHeader
          icon={<SmilePlus />}
          title={formatMessage(editing ? MESSAGES.edit : MESSAGES.create)}
          description={formatMessage(MESSAGES.intro)}
        />
        <fieldset disabled={isPublishing} className="grid min-w-0 gap-4">
          <div className="flex items-end gap-3">
            <button
              type="button"
              aria-label={formatMessage(MESSAGES.packIcon)}
              data-tip={formatMessage(MESSAGES.packIcon)}
              className="grid size-14 flex-none place-items-center overflow-hidden rounded-lg bg-wash-2 text-muted-foreground hover:bg-wash-3"
              onClick={() => iconChooser.current?.click()}
            >
              {isIconUploading ? (
                <Spinner className="size-5" />
              ) : (
                <FallbackImage src={icon} alt="" className="size-full object-cover" fallback={<ImagePlus />} />
              )}
            </button>
            <div className="grid min-w-0 flex-1 gap-1.5">
              <Label htmlFor={`${id}-name`}>{formatMessage(MESSAGES.packName)}</Label>
              <Input
                id={`${id}-name`}
                dir="auto"
                ref={nameField}
                value={name}
                maxLength={MAX_NAME_CHARS}
                placeholder={formatMessage(MESSAGES.namePlaceholder)}
                onChange={({ currentTarget }) => change({ name: currentTarget.value })}
              />
            </div>
          </div>
          <div className="grid gap-1.5">
            <Label htmlFor={`${id}-about`}>
              {formatMessage(MESSAGES.description, {
                opt: (parts: ReactNode[]) => <span className="font-normal text-muted-foreground">{parts}</span>,
              })}
            </Label>
            <Textarea
              id={`${id}-about`}
              dir="auto"
              rows={2}
              value={description}
              maxLength={MAX_DESCRIPTION_CHARS}
              placeholder={formatMessage(MESSAGES.descriptionPlaceholder)}
              className="min-h-0 resize-none"
              onChange={({ currentTarget }) => change({ description: currentTarget.value })}
            />
          </div>
          <div className="grid gap-1.5">
            <div className="flex min-h-7 items-center gap-2">
              <h3 className="font-medium">{formatMessage(MESSAGES.emojis)}</h3>
              {ready > 0 && <span className="num text-muted-foreground">{ready}</span>}
              {rows.length > 0 && (
                <Button size="small" icon={<Plus />} className="ms-auto" onClick={() => chooser.current?.click()}>
                  {formatMessage(MESSAGES.addMore)}
                </Button>
              )}
            </div>
            {rows.length > 0 ? (
              <div {...dropArea} className={cn('rounded-lg', isDraggedOver && 'bg-wash-2')}>
                <EmojiRows
                  rows={rows}
                  faulty={new Set([...missing, ...doubled])}
                  disabled={isPublishing}
                  onChange={changeRows}
                />
              </div>
            ) : (
              <button
                type="button"
                {...dropArea}
                className={cn(
                  'grid justify-items-center gap-1 rounded-lg border border-dashed border-input p-6 text-center hover:bg-wash',
                  isDraggedOver && 'bg-wash-2',
                )}
                onClick={() => chooser.current?.click()}
              >
                <ImagePlus aria-hidden className="mb-1 text-muted-foreground" />
                <span className="font-medium">{formatMessage(MESSAGES.addImages)}</span>
                <span className="text-sm text-balance text-muted-foreground">{formatMessage(MESSAGES.dropHint)}</span>
              </button>
            )}
          </div>
          <ImageChooser
            ref={iconChooser}
            label={formatMessage(MESSAGES.packIcon)}
            onChoose={([file]) => file && isImage(file) && void setIcon(file)}
          />
          <ImageChooser ref={chooser} multiple label={formatMessage(MESSAGES.addImages)} onChoose={addFiles} />
          {!editing && (
            <label className="flex items-center gap-2.5 font-medium">
              <Checkbox checked={addsToMine} onCheckedChange={(checked) => setAddsToMine(checked === true)} />
              {formatMessage(MESSAGES.addToMine)}
            </label>
          )}
        </fieldset>
        <div className="grid gap-2">
          <Button
            variant="primary"
            busy={isPublishing}
            disabled={!canPublish}
            onClick={() => void publish(draft, !editing && addsToMine).then((isOut) => isOut && onClose())}
          >
            {formatMessage(editing ? MESSAGES.update : MESSAGES.publish)}
          </Button>
          <p
            role="status"
            className={cn(
              'flex items-center justify-center gap-1.5 text-center text-sm',
              hasFaults ? 'text-error' : 'text-muted-foreground',
            )}
          >
            {hasFaults && <CircleAlert aria-hidden className="size-4 flex-none" />}
            {status()}
          </p>
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}

interface ImageChooserProps {
  readonly ref: Ref<HTMLInputElement>;
  readonly label: string;
  readonly multiple?: boolean;
  readonly onChoose: (files: readonly File[]) => void;
}

const ImageChooser = ({ label, onChoose, ...props }: ImageChooserProps) => (
  <input
    {...props}
    type="file"
    accept="image/*"
    aria-label={label}
    hidden
    onChange={({ currentTarget }) => {
      const files = [...(currentTarget.files ?? [])];
      currentTarget.value = ''; // Allows choosing the same file again.
      onChoose(files);
    }}
  />
);

/** Shows the result in a toast, and resolves to whether the pack was published. */
function usePublishPack(editing: Rumor | undefined) {
  const { formatMessage } = useAppIntl();
  const access = useListAccess();
  const { mutateAsync: changeEmojiList } = useChangeEmojiList();
  const remember = useRememberPack();
  const linkOf = useCopyEventLink();
  const [isPublishing, setIsPublishing] = useState(false);

  const publish = async (draft: PackDraft, addsToMine: boolean): Promise<boolean> => {
    const name = draft.name.trim();
    setIsPublishing(true);
    try {
      if (!access) throw new Error();
      const event = await evenIfQueued(publishEmojiPack(access, draft, editing));
      await remember(event);
      const failure = addsToMine
        ? await reasonOf(changeEmojiList({ type: 'add', coord: packAddress(event) }))
        : undefined;
      const copyLink = linkOf(event);
      if (failure !== undefined) {
        toast({
          variant: 'destructive',
          title: formatMessage(MESSAGES.notAdded),
          description: failure || formatMessage(MESSAGES.listFailed),
        });
      } else {
        toast({
          title: formatMessage(editing ? MESSAGES.updated : MESSAGES.published),
          description: addsToMine ? formatMessage(MESSAGES.added, { name }) : name,
          ...(copyLink && {
            action: (
              <ToastAction altText={formatMessage(MESSAGES.copyPackLink)} onClick={() => void copyLink()}>
                {formatMessage(COMMON_MESSAGES.copyLink)}
              </ToastAction>
            ),
          }),
        });
      }
      return true;
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(editing ? MESSAGES.updateFailed : MESSAGES.publishFailed),
        description: (error as Error).message || formatMessage(MESSAGES.publishingFailed),
      });
      return false;
    } finally {
      setIsPublishing(false);
    }
  };
  return { publish, isPublishing };
}

/** Resolves to the error message, or to undefined on success. */
async function reasonOf(action: Promise<unknown>): Promise<string | undefined> {
  try {
    await action;
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}
