import { Crop, Image, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MessageImageEditor } from '#src/media/crop/message-image-editor.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { ALT_TEXT_MAX_CHARS, entryOf, type AttachmentChange } from './attachment-entries.ts';
import { AttachmentThumbnail } from './attachment-thumbnail.tsx';
import { canBeCropped, readAttachedPicture } from './attached-picture.ts';
import type { Attachment } from './types.ts';

const MESSAGES = messageDescriptorMap({
  preview: { id: 'attachmentTray.previewNamed', defaultMessage: 'Preview {name}' },
  description: {
    id: 'attachmentTray.editDescription',
    defaultMessage: "Describe it for people who can't see it, or hide it behind a spoiler.",
  },
  crop: { id: 'messageImageEditor.title', defaultMessage: 'Edit photo' },
  altLabel: { id: 'attachmentTray.altLabel', defaultMessage: 'Description (alt text)' },
  altPlaceholder: { id: 'attachmentTray.altPlaceholder', defaultMessage: "What's in this attachment?" },
  markSpoiler: { id: 'attachmentTray.markSpoiler', defaultMessage: 'Mark as spoiler' },
  spoilerHint: { id: 'attachmentTray.spoilerHint', defaultMessage: 'Blurred until someone taps it.' },
});

export interface AttachmentEditDialogProps {
  readonly item: Attachment;
  readonly onPreview: () => void;
  readonly onClose: () => void;
  readonly onRemove: () => void;
  readonly onChange: (change: AttachmentChange) => void;
  readonly onReplace: (file: File) => void;
}

/** Edits a file's description and spoiler mark. Closing the dialog discards the changes. */
export function AttachmentEditDialog(props: AttachmentEditDialogProps) {
  const { item, onPreview, onClose, onRemove, onChange, onReplace } = props;
  const { formatMessage } = useAppIntl();
  const policy = useMediaPolicy();
  const { entries, label } = item;
  const [alt, setAlt] = useState(entryOf(entries, 'alt') ?? '');
  const [spoiler, setSpoiler] = useState(entryOf(entries, 'content-warning') !== undefined);
  const [source, setSource] = useState<{ readonly load: () => Promise<File> }>();
  const id = useId();
  const canBeHidden = /^(?:image|video)\//.test(entryOf(entries, 'm') ?? '');
  if (source) {
    return (
      <MessageImageEditor
        source={source}
        onCancel={() => setSource(undefined)}
        onConfirm={(file) => {
          onChange({ alt, spoiler });
          onReplace(file);
          onClose();
        }}
      />
    );
  }
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <ChromeDialogContent title={label}>
        <ChromeDialogHeader icon={<Image />} title={label} description={formatMessage(MESSAGES.description)} />
        <div className="grid gap-4">
          {canBeHidden && (
            <button
              type="button"
              aria-label={formatMessage(MESSAGES.preview, { name: label })}
              onClick={() => {
                // The preview closes the dialog, so changes are saved first.
                onChange({ alt, spoiler });
                onPreview();
              }}
              className="mx-auto size-40 cursor-zoom-in overflow-hidden rounded-lg bg-wash-2"
            >
              <AttachmentThumbnail item={item} />
            </button>
          )}
          {canBeCropped(item) && (
            <Button
              icon={<Crop />}
              className="mx-auto"
              onClick={() => setSource({ load: () => readAttachedPicture(item, policy) })}
            >
              {formatMessage(MESSAGES.crop)}
            </Button>
          )}
          <label className="grid gap-1.5 text-sm font-medium">
            {formatMessage(MESSAGES.altLabel)}
            <textarea
              rows={3}
              dir="auto"
              autoComplete="off"
              value={alt}
              maxLength={ALT_TEXT_MAX_CHARS}
              placeholder={formatMessage(MESSAGES.altPlaceholder)}
              onChange={({ currentTarget }) => setAlt(currentTarget.value.replace(/[\r\n]+/g, ' '))}
              className="resize-none rounded-md border border-input bg-wash px-3 py-2 text-ui font-normal"
            />
          </label>
          {canBeHidden && (
            <label htmlFor={id} className="flex items-center justify-between gap-4">
              <span>
                <span className="block text-sm font-medium">{formatMessage(MESSAGES.markSpoiler)}</span>
                <span className="text-xs text-muted-foreground">{formatMessage(MESSAGES.spoilerHint)}</span>
              </span>
              <Switch id={id} checked={spoiler} onCheckedChange={setSpoiler} />
            </label>
          )}
        </div>
        <ChromeDialogFooter>
          <Button
            variant="ghost"
            icon={<Trash2 />}
            className="text-destructive"
            onClick={() => {
              onRemove();
              onClose();
            }}
          >
            {formatMessage(COMMON_MESSAGES.remove)}
          </Button>
          <Button
            variant="primary"
            onClick={() => {
              onChange({ alt, spoiler });
              onClose();
            }}
          >
            {formatMessage(COMMON_MESSAGES.save)}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
