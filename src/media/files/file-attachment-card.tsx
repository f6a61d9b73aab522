import { Box, Download } from 'lucide-react';
import { useState, type ReactNode, type SyntheticEvent } from 'react';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { LARGE_ATTACHMENT_BYTES } from '#src/core/media/attachment-download.ts';
import { formatByteSize, sanitizeFileName } from '#src/core/media/file-names.ts';
import { modelExtensionOf } from '#src/core/media/model-extension.ts';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { pickEncryptionParams } from '#src/core/profiles/imeta.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PlainImage } from '../pictures/still-aware-image.tsx';
import { downloadLocationText, saveBytesToDevice } from '../device/save-to-device.ts';
import { TaskButton } from '../device/task-button.tsx';
import { useMessagePress } from '../menu/use-message-press.ts';
import { useMediaWithFallback } from '../sources/use-media-with-fallback.ts';
import { fetchFile, type StoredFile } from './fetch-file.ts';
import { fileTypeLabel, FileTypeIcon } from './file-types.tsx';

const ModelViewer = lazyPart('elsewhere', async () => (await import('../model/model-viewer.tsx')).ModelViewer);

const MESSAGES = messageDescriptorMap({
  saved: { id: 'fileAttachment.saved', defaultMessage: 'Saved' },
  downloadFailed: { id: 'fileAttachment.downloadFailed', defaultMessage: 'Download failed' },
  retry: { id: 'fileAttachment.retry', defaultMessage: 'Download failed. Tap to retry' },
  tapToDownload: { id: 'fileAttachment.tapToDownload', defaultMessage: 'Tap to download' },
  downloadName: { id: 'fileAttachment.downloadName', defaultMessage: 'Download {name}' },
  view3d: { id: 'fileAttachment.view3d', defaultMessage: 'View in 3D' },
  view3dName: { id: 'fileAttachment.view3dName', defaultMessage: 'View {name} in 3D' },
});

export interface FileAttachmentCardProps {
  readonly url: string;
  readonly mime?: string | undefined;
  readonly name?: string | undefined;
  /** In bytes. */
  readonly size?: number | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  /** Preview of a 3D model. */
  readonly thumbnail?: string | undefined;
  /** Shown instead of the file name. */
  readonly title?: string;
  /** Shown instead of the file type. */
  readonly kind?: string;
  readonly icon?: ReactNode;
  /** Shows a row, even for a 3D model. */
  readonly compact?: boolean;
}

/** A file that is saved when the user presses it. 3D models can also be viewed in place. */
export function FileAttachmentCard(props: FileAttachmentCardProps) {
  const { url, mime, encryption, fallbacks, compact = false } = props;
  const name = sanitizeFileName(props.name ?? '');
  const { sources } = useMediaSources(url, fallbacks);
  const servers = useBlossomServers();
  const file: StoredFile = { sources, servers, encryption };
  const [status, setStatus] = useState<'idle' | 'loading' | 'failed'>('idle');
  const format = compact ? undefined : modelExtensionOf(mime, props.name || url);
  const press = useMessagePress();

  const save = async () => {
    if (status === 'loading') return;
    setStatus('loading');
    try {
      // The user has asked for this file, however large it is.
      const bytes = await fetchFile(file, { maxBytes: LARGE_ATTACHMENT_BYTES });
      const location = await saveBytesToDevice(name, bytes, mime ?? '');
      if (location) toast({ title: formatMessage(MESSAGES.saved), description: downloadLocationText(location) });
      setStatus('idle');
    } catch {
      setStatus('failed');
      if (format) toast({ variant: 'destructive', title: formatMessage(MESSAGES.downloadFailed), description: name });
    }
  };
  const { formatMessage } = useAppIntl();
  if (format) return <ModelTile {...props} name={name} format={format} file={file} press={press} onSave={save} />;

  const details = [
    props.kind ?? fileTypeLabel(name, mime),
    formatByteSize(props.size),
    formatMessage(MESSAGES.tapToDownload),
  ];
  return (
    <button
      type="button"
      {...press}
      aria-busy={status === 'loading'}
      className={cn(FILE_CARD_CLASS, 'hover:bg-wash-2')}
      onClick={(event) => {
        event.stopPropagation();
        void save();
      }}
    >
      <FileCardContent
        icon={props.icon ?? <FileTypeIcon mime={mime} />}
        title={props.title ?? name}
        details={status === 'failed' ? formatMessage(MESSAGES.retry) : details.filter(Boolean).join(' · ')}
      />
      {status === 'loading' ? <Spinner className="size-5" /> : <Download aria-hidden className="size-5" />}
    </button>
  );
}

export const FILE_CARD_CLASS =
  'my-1 flex w-88 max-w-full items-center gap-3 rounded-lg border border-line bg-wash p-2 pe-3 text-start whitespace-normal';

interface FileCardContentProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly details: string;
}

export const FileCardContent = ({ details, icon, title }: FileCardContentProps) => (
  <>
    <span className="grid size-10 flex-none place-items-center rounded-md bg-wash-2 text-muted-foreground">{icon}</span>
    <span className="grid min-w-0 flex-1">
      <span className="truncate text-ui font-medium">{title}</span>
      <span className="truncate text-xs text-muted-foreground">{details}</span>
    </span>
  </>
);

interface ModelTileProps extends FileAttachmentCardProps {
  readonly name: string;
  readonly format: string;
  readonly file: StoredFile;
  readonly press: ReturnType<typeof useMessagePress>;
  readonly onSave: () => Promise<void>;
}

function ModelTile({ name, format, size, thumbnail, file, press, onSave }: ModelTileProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setIsOpen] = useState(false);
  const loading = (
    <span className="grid size-full place-items-center">
      <Spinner className="size-8" />
    </span>
  );
  return (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps presses to itself
    <div
      className="relative my-1 aspect-4/3 w-80 max-w-full overflow-hidden rounded-lg border border-line bg-wash whitespace-normal"
      onClick={keepInside}
      onPointerDown={isOpen ? keepInside : undefined}
    >
      {isOpen ? (
        <>
          <AskedPart place={loading} onFailure={() => setIsOpen(false)}>
            <ModelViewer file={file} format={format} />
          </AskedPart>
          <TaskButton
            label={formatMessage(MESSAGES.downloadName, { name })}
            icon={Download}
            task={onSave}
            className="absolute! top-2 right-2 bg-background/70"
          />
        </>
      ) : (
        <button
          type="button"
          aria-label={formatMessage(MESSAGES.view3dName, { name })}
          className="absolute inset-0 grid place-items-center -outline-offset-2"
          {...wayTo(ModelViewer)}
          {...press}
          onClick={() => setIsOpen(true)}
        >
          <ModelPicture url={thumbnail} file={file} />
          <span className="num absolute bottom-2 left-2 rounded-full bg-black/60 px-3 py-1 text-xs text-white">
            {[formatMessage(MESSAGES.view3d), formatByteSize(size)].filter(Boolean).join(' · ')}
          </span>
        </button>
      )}
    </div>
  );
}

function ModelPicture({ url = '', file }: { readonly url: string | undefined; readonly file: StoredFile }) {
  const encryption = pickEncryptionParams({ url, encryption: file.encryption });
  const { resolved, failed, onError } = useMediaWithFallback({ url, encryption, mime: 'image/png' });
  if (!url || failed || resolved.status !== 'ready') {
    return <Box aria-hidden className="size-12 stroke-1 text-muted-foreground" />;
  }
  return (
    <PlainImage src={resolved.src} alt="" className="absolute inset-0 size-full object-contain" onError={onError} />
  );
}

const keepInside = (event: SyntheticEvent): void => event.stopPropagation();
