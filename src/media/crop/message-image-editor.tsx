import { useEffect, useEffectEvent, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { replaceExtension } from '../prepare/replace-extension.ts';
import { ImageCropDialog } from './image-crop-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'messageImageEditor.title', defaultMessage: 'Edit photo' },
  loadError: { id: 'messageImageEditor.loadError', defaultMessage: "Couldn't open this photo." },
});

const EXTENSIONS: Readonly<Record<string, string>> = { 'image/gif': '.gif', 'image/jpeg': '.jpg' };

export interface MessageImageEditorProps {
  /** A photo, or a function that loads it. */
  readonly source: File | { readonly load: () => Promise<File> };
  readonly onCancel: () => void;
  /** Receives the new photo, or the original if nothing was changed. */
  readonly onConfirm: (photo: File) => void;
}

/** Edits a photo before it is sent. */
export function MessageImageEditor({ source, onCancel, onConfirm }: MessageImageEditorProps) {
  const { formatMessage } = useAppIntl();
  const [opened, setOpened] = useState<{ readonly file: File; readonly url: string } | 'failed'>();
  const open = useEffectEvent(async () => (source instanceof File ? source : source.load()));
  useEffect(() => {
    let isShown = true;
    let url = '';
    open().then(
      (file) => {
        if (isShown) setOpened({ file, url: (url = URL.createObjectURL(file)) });
      },
      () => isShown && setOpened('failed'),
    );
    return () => {
      isShown = false;
      URL.revokeObjectURL(url);
    };
  }, [source]);

  if (opened && opened !== 'failed') {
    const { file, url } = opened;
    return (
      <ImageCropDialog
        open
        imageSrc={url}
        originalFile={file}
        onCancel={onCancel}
        onCrop={(picture) => onConfirm(picture === file ? file : named(picture, file.name))}
      />
    );
  }
  if (!opened && source instanceof File) return null;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onCancel()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} aria-describedby={undefined}>
        <div role="status" className="grid min-h-24 place-items-center text-muted-foreground">
          {opened === 'failed' ? (
            <ErrorLine role={undefined}>{formatMessage(MESSAGES.loadError)}</ErrorLine>
          ) : (
            <Spinner aria-hidden={false} aria-label={formatMessage(COMMON_MESSAGES.loading)} className="size-6" />
          )}
        </div>
        <ChromeDialogFooter>
          <Button onClick={onCancel}>{formatMessage(COMMON_MESSAGES.cancel)}</Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

const named = (picture: Blob, name: string): File =>
  new File([picture], replaceExtension(name, EXTENSIONS[picture.type] ?? '.png'), { type: picture.type });
