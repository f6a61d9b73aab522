import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { asDataUrl } from '#src/core/base64.ts';
import { nowMs } from '#src/core/clock.ts';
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
import { AttachmentRefusal, requireSourceFits, uploadAttachment } from './upload-attachment.ts';
import { inUploadSlot } from './upload-slots.ts';
import { useDraftAttachments } from './use-draft-attachments.ts';
import { usePhotoEdits } from './use-photo-edits.tsx';

const MESSAGES = messageDescriptorMap({
  failed: { id: 'chatComposer.uploadFailed', defaultMessage: 'Upload failed' },
  failedDescription: { id: 'chatComposer.uploadFailedDescription', defaultMessage: 'Could not upload file.' },
});

export interface AttachmentsOptions {
  readonly isEncrypted: boolean;
  /** How long messages of this chat stay, in seconds; 0 for good. */
  readonly lifetimeSecs: number;
  /** Of the composer, whose draft keeps what lies on the servers unencrypted. */
  readonly composerKey: string;
  readonly onChange: (attached: Attached) => void;
  /** The last photo has left its editor. */
  readonly onEdited?: () => void;
}

/** The files of one message: what is there, and the ways to add more. */
export interface Attachments {
  readonly items: readonly TrayItem[];
  readonly enqueue: (sources: Iterable<UploadSource>, options?: SourceOptions) => void;
  /** A picture that lies on the web already, such as a sticker. `dim` is its width, "x" and height. */
  readonly addRemoteImage: (url: string, mime: string, dim?: string) => void;
  readonly cancel: (id: number) => void;
  readonly remove: (url: string) => void;
  readonly change: (url: string, change: AttachmentChange) => void;
  /** By a new version, which takes its place once it is there. */
  readonly replace: (url: string, file: File) => void;
  /** To be drawn anywhere: the editor of a photo that waits for it. */
  readonly editor: ReactNode;
}

let lastId = 0;

/** From the first pick to the sending. Leaving the chat ends what is still on its way. */
export function useAttachments(options: AttachmentsOptions): Attachments {
  const { composerKey, isEncrypted, lifetimeSecs, onChange } = options;
  const [items, setItems] = useState<readonly TrayItem[]>([]);
  const endings = useRef(new Map<number, AbortController>());
  /** They offer to try again, and hold the only copy of a photo that was cropped. */
  const failures = useRef(new Set<ToastHandle>());
  const isHere = useRef(false);
  const uploads = useMediaUploads();
  const tell = useEffectEvent(() => onChange(attachedOf(items, setItems)));
  useEffect(() => tell(), [items]);
  useDraftAttachments(composerKey, items, setItems);
  useEffect(() => {
    const running = endings.current;
    const told = failures.current;
    isHere.current = true;
    return () => {
      isHere.current = false;
      running.forEach((ending) => ending.abort());
      told.forEach((failure) => failure.dismiss());
      told.clear();
    };
  }, []);

  const upload = async (source: UploadSource, sourceOptions: SourceOptions, formerUrl?: string) => {
    if (!isHere.current) return;
    const id = ++lastId;
    const ending = new AbortController();
    const { signal } = ending;
    endings.current.set(id, ending);
    const report = (news: Partial<PendingUpload>) =>
      setItems((current) => current.map((each) => (isPending(each, id) ? { ...each, ...news } : each)));
    let previewUrl = '';
    let preview: Blob | undefined;
    const showPreview = async (file: File) => {
      preview = await previewOf(file);
      if (preview && endings.current.has(id)) report({ previewUrl: (previewUrl = URL.createObjectURL(preview)) });
    };
    const label = source.name || 'file';
    setItems((current) => [...current, { kind: 'pending', id, label, phase: 'processing' }]);
    try {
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
      // Whoever cancels makes room for the next one at once, however long a signer or a worker takes to notice.
      const attachment = await inUploadSlot(() => abortable(load(), signal));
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
      const failure = tellFailure(error, isFinal ? undefined : () => void upload(source, sourceOptions, formerUrl));
      if (!isFinal) failures.current.add(failure);
    } finally {
      endings.current.delete(id);
      URL.revokeObjectURL(previewUrl);
    }
  };
  const { editor, enqueue } = usePhotoEdits(
    (source, sourceOptions) => void upload(source, sourceOptions),
    undefined,
    options.onEdited,
  );
  return {
    items,
    editor,
    enqueue,
    addRemoteImage(url, mime, dim) {
      const named = mimeFromExtension(/\.([^./]+)$/.exec(url.replace(/[?#].*$/s, ''))?.[1]?.toLowerCase() ?? '');
      const type = named === 'application/octet-stream' ? mime : named;
      const entries = [['url', url] as const, ['m', type] as const, ...(dim ? [['dim', dim] as const] : [])];
      setItems((current) => withAttachment(current, { url, entries, label: attachmentLabelFromUrl(url, type) }));
    },
    cancel(id) {
      endings.current.get(id)?.abort();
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

/** In the place of its upload. The same file twice is one attachment, which keeps its first place. */
function withAttachment(items: readonly TrayItem[], attachment: Attachment, uploadId?: number): readonly TrayItem[] {
  const former = items.find((each): each is AttachedItem => isAttachment(each, attachment.url));
  const entries = mergeAttachmentEntries(former?.entries, attachment.entries);
  const item: TrayItem = { ...attachment, kind: 'attachment', entries };
  if (former) return items.filter((each) => !isPending(each, uploadId)).map((each) => (each === former ? item : each));
  if (uploadId === undefined) return [...items, item];
  return items.map((each) => (isPending(each, uploadId) ? item : each));
}

/** What the person has said about the former version holds for the new one. */
function inPlaceOf(formerUrl: string | undefined, url: string, items: readonly TrayItem[]): readonly TrayItem[] {
  const former = items.find((each): each is AttachedItem => each.kind === 'attachment' && each.url === formerUrl);
  const next = items.find((each): each is AttachedItem => isAttachment(each, url));
  if (!former || !next || former === next) return items;
  const item = { ...next, entries: mergeAttachmentEntries(former.entries, next.entries) };
  return items.filter((each) => each !== next).map((each) => (each === former ? item : each));
}

/** What may go well the next time needs no second search for the file. */
function tellFailure(error: unknown, retry: (() => void) | undefined): ToastHandle {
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
  // A command has a text of its own; the files beside it wait for the next message, as those that are on their way.
  const namedIn = (text: string) => attachments.filter(({ url }) => text.includes(url));
  return {
    urls: attachments.map(({ url }) => url),
    tagsIn: (text) => namedIn(text).map(imetaTagOf),
    isPending: attachments.length < items.length,
    handOver: (text) => {
      const handed: readonly TrayItem[] = text === undefined ? attachments : namedIn(text);
      setItems((current) => current.filter((item) => !handed.includes(item)));
      return () => setItems((current) => [...handed, ...current]);
    },
  };
}
