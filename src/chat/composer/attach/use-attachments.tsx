import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { asDataUrl } from '#src/core/base64.ts';
import { nowMs } from '#src/core/clock.ts';
import { createQueue } from '#src/core/create-queue.ts';
import { mimeFromExtension } from '#src/core/media/file-types.ts';
import { blossomExpiration } from '#src/core/media/media-servers.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { previewOf } from '#src/media/prepare/preview-of.ts';
import { blossomErrorReason } from '#src/media/upload/refusals.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { toast, type ToastHandle } from '#src/shell/ui/toasts/toast.ts';
import { toastWithRetry } from '../toast-with-retry.tsx';
import {
  attachmentLabelFromUrl,
  changeEntries,
  imetaTagOf,
  mergeAttachmentEntries,
  type AttachmentChange,
} from './attachment-entries.ts';
import {
  NOTHING_ATTACHED,
  type Attached,
  type Attachment,
  type PendingUpload,
  type SourceOptions,
  type TrayItem,
  type UploadSource,
} from './types.ts';
import { NOT_READ, trayOf } from './tray.ts';
import { AttachmentRefusal, requireSourceFits, uploadAttachment } from './upload-attachment.ts';
import { useDraftAttachments } from './use-draft-attachments.ts';

/** Limits the uploads of all composers together, because parallel ones slow each other down. */
const uploadInTurn = createQueue(3);

const MESSAGES = messageDescriptorMap({
  failed: { id: 'chatComposer.uploadFailed', defaultMessage: 'Upload failed' },
  failedDescription: { id: 'chatComposer.uploadFailedDescription', defaultMessage: 'Could not upload file.' },
});

export interface AttachmentsOptions {
  readonly isEncrypted: boolean;
  /** The lifetime of messages in this chat, in seconds; 0 if they are kept. */
  readonly lifetimeSecs: number;
  /** Why the user can't attach files here. */
  readonly refusal?: string | undefined;
  /** Identifies the composer, whose draft also stores unencrypted attachments. */
  readonly composerKey: string;
  readonly onChange: (attached: Attached) => void;
}

/** The files attached to a message, and the functions to add and change them. */
export interface Attachments {
  readonly items: readonly TrayItem[];
  readonly enqueue: (sources: Iterable<UploadSource>, options?: SourceOptions) => void;
  /**
   * Attaches an image that is already on the web, such as a sticker. `dim` has the form "width x height", without
   * spaces.
   */
  readonly addRemoteImage: (url: string, mime: string, dim?: string) => void;
  /** Attaches files that are already on a server, such as those of a forwarded message. */
  readonly addSent: (attachments: readonly Attachment[]) => void;
  readonly cancel: (id: number) => void;
  readonly remove: (url: string) => void;
  readonly change: (url: string, change: AttachmentChange) => void;
  /** Replaces a file after its new version has been uploaded. */
  readonly replace: (url: string, file: File) => void;
}

let lastId = 0;

/** Manages the files from picking to sending. */
export function useAttachments(options: AttachmentsOptions): Attachments {
  const { composerKey, isEncrypted, lifetimeSecs, onChange, refusal } = options;
  const [tray] = useState(() => trayOf(composerKey));
  const { change: setItems, endings, failures } = tray;
  const items = useSyncExternalStore(tray.subscribe, () => tray.items);
  const uploads = useMediaUploads();
  const notify = useEffectEvent(() => onChange(attachedOf(items, setItems)));
  useEffect(() => {
    if (items !== NOT_READ) notify();
  }, [items]);
  useDraftAttachments(composerKey, items, tray);

  const upload = async (source: UploadSource, sourceOptions: SourceOptions, formerUrl?: string) => {
    if (tray.isClosed) return;
    const id = ++lastId;
    const ending = new AbortController();
    const { signal } = ending;
    endings.set(id, ending);
    const report = (news: Partial<PendingUpload>) =>
      setItems((current) => current.map((each) => (isPending(each, id) ? { ...each, ...news } : each)));
    let previewUrl = '';
    let preview: Blob | undefined;
    const showPreview = async (file: File) => {
      preview = await previewOf(file);
      if (preview && endings.has(id)) report({ previewUrl: (previewUrl = URL.createObjectURL(preview)) });
    };
    const label = source.name || 'file';
    setItems((current) => [...current, { kind: 'pending', id, label, phase: 'processing' }]);
    try {
      if (refusal) throw new AttachmentRefusal('cantUpload', refusal);
      requireSourceFits(source, isEncrypted);
      if (source instanceof File) void showPreview(source);
      const load = async () => {
        signal.throwIfAborted();
        const file = source instanceof File ? source : await source.load();
        signal.throwIfAborted();
        if (file !== source) void showPreview(file);
        return uploadAttachment(file, {
          ...sourceOptions,
          uploads,
          isEncrypted,
          signal,
          expiration: blossomExpiration(lifetimeSecs, nowMs()),
          onProgress: (progress) => report({ progress }),
          onUploading: () => report({ phase: 'uploading' }),
        });
      };
      // Cancelling frees the slot for the next upload immediately, even if a signer or worker is slow to stop.
      const attachment = await uploadInTurn(() => abortable(load(), signal));
      const icon = attachment.icon ?? (preview && (await asDataUrl(preview)));
      if (!signal.aborted) {
        setItems((current) =>
          inPlaceOf(formerUrl, attachment.url, withAttachment(current, { ...attachment, icon }, id)),
        );
      }
    } catch (error) {
      if (signal.aborted) return;
      setItems((current) => current.filter((each) => !isPending(each, id)));
      const isFinal = error instanceof AttachmentRefusal && !error.mayPass;
      const failure = showFailure(error, isFinal ? undefined : () => void upload(source, sourceOptions, formerUrl));
      if (!isFinal) failures.add(failure);
    } finally {
      endings.delete(id);
      URL.revokeObjectURL(previewUrl);
    }
  };
  /** For files that don't have to be uploaded. */
  const add = (attachments: readonly Attachment[]) => {
    if (refusal && attachments.length > 0) showFailure(new AttachmentRefusal('cantUpload', refusal), undefined);
    else setItems((current) => attachments.reduce((known, each) => withAttachment(known, each), current));
  };
  return {
    items,
    enqueue(sources, sourceOptions = {}) {
      for (const source of sources) void upload(source, sourceOptions);
    },
    addRemoteImage(url, mime, dim) {
      const named = mimeFromExtension(/\.([^./]+)$/.exec(url.replace(/[?#].*$/s, ''))?.[1]?.toLowerCase() ?? '');
      const type = named === 'application/octet-stream' ? mime : named;
      const entries = [['url', url] as const, ['m', type] as const, ...(dim ? [['dim', dim] as const] : [])];
      add([{ url, entries, label: attachmentLabelFromUrl(url, type) }]);
    },
    addSent: add,
    cancel(id) {
      endings.get(id)?.abort();
      setItems((current) => current.filter((each) => !isPending(each, id)));
    },
    replace: (url, file) => void upload(file, {}, url),
    remove: (url) => setItems((current) => current.filter((each) => !isAttachment(each, url))),
    change: (url, change) =>
      setItems((current) =>
        current.map((each) =>
          isAttachment(each, url) ? { ...each, entries: changeEntries(each.entries, change) } : each,
        ),
      ),
  };
}

type AttachedItem = TrayItem & { readonly kind: 'attachment' };

const isPending = (item: TrayItem, id: number | undefined) => item.kind === 'pending' && item.id === id;
const isAttachment = (item: TrayItem, url: string): item is AttachedItem =>
  item.kind === 'attachment' && item.url === url;

/**
 * Replaces the pending upload with its attachment. If the same file is attached twice, the first one stays in place.
 */
function withAttachment(items: readonly TrayItem[], attachment: Attachment, uploadId?: number): readonly TrayItem[] {
  const former = items.find((each): each is AttachedItem => isAttachment(each, attachment.url));
  const entries = mergeAttachmentEntries(former?.entries, attachment.entries);
  const item: TrayItem = { ...attachment, kind: 'attachment', entries };
  if (former) return items.filter((each) => !isPending(each, uploadId)).map((each) => (each === former ? item : each));
  if (uploadId === undefined) return [...items, item];
  return items.map((each) => (isPending(each, uploadId) ? item : each));
}

/** The new version takes over the description and spoiler mark of the previous one. */
function inPlaceOf(formerUrl: string | undefined, url: string, items: readonly TrayItem[]): readonly TrayItem[] {
  const former = items.find((each): each is AttachedItem => each.kind === 'attachment' && each.url === formerUrl);
  const next = items.find((each): each is AttachedItem => isAttachment(each, url));
  if (!former || !next || former === next) return items;
  const item = { ...next, entries: mergeAttachmentEntries(former.entries, next.entries) };
  return items.filter((each) => each !== next).map((each) => (each === former ? item : each));
}

/** Offers to retry if that might succeed, so that the user needn't pick the file again. */
function showFailure(error: unknown, retry: (() => void) | undefined): ToastHandle {
  const refusal = error instanceof AttachmentRefusal ? error : undefined;
  const failure = {
    title: refusal?.title ?? translate(MESSAGES.failed),
    description: refusal?.message ?? blossomErrorReason(error) ?? translate(MESSAGES.failedDescription),
    variant: 'destructive',
  } as const;
  return retry ? toastWithRetry(failure, retry) : toast(failure);
}

function attachedOf(
  items: readonly TrayItem[],
  setItems: (change: (current: readonly TrayItem[]) => readonly TrayItem[]) => void,
): Attached {
  if (items.length === 0) return NOTHING_ATTACHED;
  const attachments = items.filter((item) => item.kind === 'attachment');
  // A command sends its own text. Attached files then wait for the next message, as do pending uploads.
  const namedIn = (text: string) => attachments.filter(({ url }) => text.includes(url));
  return {
    urls: attachments.map(({ url }) => url),
    tagsIn: (text) => namedIn(text).map(imetaTagOf),
    isPending: attachments.length < items.length,
    handOver: (text) => {
      const handed: readonly TrayItem[] = namedIn(text);
      setItems((current) => current.filter((item) => !handed.includes(item)));
      return () => setItems((current) => [...handed, ...current]);
    },
  };
}
