import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { blossomExpiration } from '#src/core/media/media-servers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { blossomErrorReason } from '#src/media/upload/refusals.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { toast } from '#src/shell/ui/toast.ts';
import { changeEntries, imetaTagOf, mergeAttachmentEntries, type AttachmentChange } from './attachment-entries.ts';
import { NOTHING_ATTACHED, type Attached, type Attachment, type TrayItem } from './types.ts';
import { AttachmentRefusal, uploadAttachment } from './upload-attachment.ts';
import { inUploadSlot } from './upload-slots.ts';

const MESSAGES = messageDescriptorMap({
  failed: { id: 'chatComposer.uploadFailed', defaultMessage: 'Upload failed' },
  failedDescription: { id: 'chatComposer.uploadFailedDescription', defaultMessage: 'Could not upload file.' },
});

/** Larger pictures show only when they are ready. */
const MAX_PREVIEW_BYTES = 40 * 2 ** 20;

export interface AttachmentsOptions {
  readonly isEncrypted: boolean;
  /** How long messages of this chat stay, in seconds; 0 for good. */
  readonly lifetimeSecs: number;
  readonly onChange: (attached: Attached) => void;
}

let lastId = 0;

/** The files of one message, from the first pick to the sending. Leaving the chat ends what is still on its way. */
export function useAttachments({ isEncrypted, lifetimeSecs, onChange }: AttachmentsOptions) {
  const [items, setItems] = useState<readonly TrayItem[]>([]);
  const endings = useRef(new Map<number, AbortController>());
  const uploads = useMediaUploads();
  const tell = useEffectEvent(() => onChange(attachedOf(items, setItems)));
  useEffect(() => tell(), [items]);
  useEffect(() => {
    const running = endings.current;
    return () => running.forEach((ending) => ending.abort());
  }, []);

  const upload = async (file: File) => {
    const id = ++lastId;
    const ending = new AbortController();
    const { signal } = ending;
    endings.current.set(id, ending);
    const hasPreview = file.type.startsWith('image/') && file.size < MAX_PREVIEW_BYTES;
    const previewUrl = hasPreview ? URL.createObjectURL(file) : undefined;
    const setPending = (phase: 'processing' | 'uploading') => {
      const item: TrayItem = { kind: 'pending', id, label: file.name || 'file', previewUrl, phase };
      setItems((current) =>
        current.some((each) => isPending(each, id))
          ? current.map((each) => (isPending(each, id) ? item : each))
          : [...current, item],
      );
    };
    setPending('processing');
    try {
      const attachment = await inUploadSlot(async () => {
        signal.throwIfAborted();
        return uploadAttachment(file, {
          uploads,
          isEncrypted,
          signal,
          expiration: blossomExpiration(lifetimeSecs, nowMs()),
          onUploading: () => setPending('uploading'),
        });
      });
      if (!signal.aborted) setItems((current) => withAttachment(current, id, attachment));
    } catch (error) {
      if (signal.aborted) return;
      setItems((current) => current.filter((each) => !isPending(each, id)));
      tellFailure(error);
    } finally {
      endings.current.delete(id);
      if (previewUrl) URL.revokeObjectURL(previewUrl);
    }
  };
  return {
    items,
    add: (files: Iterable<File>) => {
      for (const file of files) void upload(file);
    },
    cancel: (id: number) => {
      endings.current.get(id)?.abort();
      setItems((current) => current.filter((each) => !isPending(each, id)));
    },
    remove: (url: string) => setItems((current) => current.filter((each) => !isAttachment(each, url))),
    change: (url: string, change: AttachmentChange) =>
      setItems((current) =>
        current.map((each) =>
          each.kind === 'attachment' && each.url === url
            ? { ...each, entries: changeEntries(each.entries, change) }
            : each,
        ),
      ),
  };
}

const isPending = (item: TrayItem, id: number): boolean => item.kind === 'pending' && item.id === id;
const isAttachment = (item: TrayItem, url: string): boolean => item.kind === 'attachment' && item.url === url;

/** In the place of its upload. The same file twice is one attachment. */
function withAttachment(items: readonly TrayItem[], id: number, attachment: Attachment): readonly TrayItem[] {
  const former = items.find(
    (each): each is TrayItem & Attachment => each.kind === 'attachment' && each.url === attachment.url,
  );
  const item: TrayItem = {
    ...attachment,
    kind: 'attachment',
    entries: mergeAttachmentEntries(former?.entries, attachment.entries),
  };
  return items.filter((each) => each !== former).map((each) => (isPending(each, id) ? item : each));
}

function tellFailure(error: unknown): void {
  const refusal = error instanceof AttachmentRefusal ? error : undefined;
  toast({
    title: refusal?.title ?? translate(MESSAGES.failed),
    description: refusal?.message ?? blossomErrorReason(error) ?? translate(MESSAGES.failedDescription),
    variant: 'destructive',
  });
}

function attachedOf(
  items: readonly TrayItem[],
  setItems: (change: (current: readonly TrayItem[]) => readonly TrayItem[]) => void,
): Attached {
  if (items.length === 0) return NOTHING_ATTACHED;
  const attachments = items.filter((item) => item.kind === 'attachment');
  return {
    urls: attachments.map(({ url }) => url),
    tags: attachments.map(imetaTagOf),
    isPending: attachments.length < items.length,
    handOver: () => {
      setItems((current) => current.filter((item) => !items.includes(item)));
      return () => setItems((current) => [...items, ...current]);
    },
  };
}
