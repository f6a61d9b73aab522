import { Eye, EyeOff, FileText, ImageOff, Music, Pencil, Play, X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaWithFallback } from '#src/media/sources/use-media-with-fallback.ts';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { entryOf, type AttachmentChange } from './attachment-entries.ts';
import type { Attachment, PendingUpload, TrayItem } from './types.ts';

const AttachmentEditDialog = lazyPart(
  'page',
  async () => (await import('./attachment-edit-dialog.tsx')).AttachmentEditDialog,
);

const MESSAGES = messageDescriptorMap({
  edit: { id: 'attachmentTray.editNamed', defaultMessage: 'Edit {name}' },
  remove: { id: 'attachmentTray.removeNamed', defaultMessage: 'Remove {name}' },
  cancel: { id: 'attachmentTray.cancelNamed', defaultMessage: 'Cancel {name}' },
  pending: {
    id: 'attachmentTray.pending',
    defaultMessage: '{name}: {phase, select, uploading {Uploading} other {Preparing}}',
  },
  spoilerBadge: { id: 'attachmentTray.spoilerBadge', defaultMessage: 'SPOILER' },
  altBadge: { id: 'attachmentTray.altBadge', defaultMessage: 'ALT' },
  markSpoiler: { id: 'attachmentTray.markSpoiler', defaultMessage: 'Mark as spoiler' },
  removeSpoiler: { id: 'attachmentTray.removeSpoiler', defaultMessage: 'Remove spoiler' },
  spoilerToggle: { id: 'attachmentTray.spoilerToggleLabel', defaultMessage: '{action}: {name}' },
  attachment: { id: 'attachmentTray.attachmentLower', defaultMessage: 'attachment' },
});

export interface AttachmentTrayProps {
  readonly items: readonly TrayItem[];
  readonly onCancel: (id: number) => void;
  readonly onRemove: (url: string) => void;
  readonly onChange: (url: string, change: AttachmentChange) => void;
}

/** The files of the message that is being written. */
export function AttachmentTray({ items, onCancel, onRemove, onChange }: AttachmentTrayProps) {
  const [editedUrl, setEditedUrl] = useState<string>();
  const edited = items.find((item) => item.kind === 'attachment' && item.url === editedUrl);
  if (items.length === 0) return null;
  return (
    <>
      <ul className="flex gap-2.5 overflow-x-auto px-1 pt-2.5 pb-2">
        {items.map((item) =>
          item.kind === 'pending' ? (
            <PendingTile key={`pending ${item.id}`} item={item} onCancel={() => onCancel(item.id)} />
          ) : (
            <AttachmentTile
              key={item.url}
              item={item}
              onEdit={() => setEditedUrl(item.url)}
              onRemove={() => onRemove(item.url)}
              onChange={(change) => onChange(item.url, change)}
            />
          ),
        )}
      </ul>
      {edited?.kind === 'attachment' && (
        <AskedPart onFailure={() => setEditedUrl(undefined)}>
          <AttachmentEditDialog
            key={edited.url}
            item={edited}
            onClose={() => setEditedUrl(undefined)}
            onRemove={() => onRemove(edited.url)}
            onChange={(change) => onChange(edited.url, change)}
          />
        </AskedPart>
      )}
    </>
  );
}

const TILE = 'relative size-20 flex-none';
const FACE = 'size-full overflow-hidden rounded-md bg-wash-2';

interface AttachmentTileProps {
  readonly item: Attachment;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
  readonly onChange: (change: AttachmentChange) => void;
}

function AttachmentTile({ item, onEdit, onRemove, onChange }: AttachmentTileProps) {
  const { formatMessage } = useAppIntl();
  const { entries, label: name } = item;
  const isSpoiler = entryOf(entries, 'content-warning') !== undefined;
  const mime = entryOf(entries, 'm') ?? '';
  const action = formatMessage(isSpoiler ? MESSAGES.removeSpoiler : MESSAGES.markSpoiler);
  return (
    <li className={cn(TILE, 'group/tile')}>
      <button
        type="button"
        data-tip={name}
        aria-label={formatMessage(MESSAGES.edit, { name })}
        onClick={onEdit}
        className={cn(FACE, 'relative block')}
      >
        <AttachmentThumbnail item={item} />
        {isSpoiler && (
          <span className="absolute inset-0 grid place-items-center bg-black/50 text-2xs font-semibold text-white backdrop-blur-md">
            {formatMessage(MESSAGES.spoilerBadge)}
          </span>
        )}
        {entryOf(entries, 'alt') && <Badge className="top-1 left-1">{formatMessage(MESSAGES.altBadge)}</Badge>}
        <Badge className="bottom-1 left-1">
          <Pencil aria-hidden className="size-3" />
        </Badge>
      </button>
      {/^(?:image|video)\//.test(mime) && (
        <button
          type="button"
          aria-pressed={isSpoiler}
          aria-label={formatMessage(MESSAGES.spoilerToggle, { action, name })}
          data-tip={action}
          onClick={() => onChange({ spoiler: !isSpoiler })}
          className={cn(
            'absolute right-0.5 bottom-0.5 grid size-7 place-items-center rounded-full touch:size-9',
            isSpoiler ? 'bg-primary text-primary-foreground' : 'bg-black/60 text-white',
          )}
        >
          {isSpoiler ? <EyeOff aria-hidden className="size-4" /> : <Eye aria-hidden className="size-4" />}
        </button>
      )}
      <CornerButton label={formatMessage(MESSAGES.remove, { name })} onClick={onRemove} />
    </li>
  );
}

function PendingTile({ item, onCancel }: { readonly item: PendingUpload; readonly onCancel: () => void }) {
  const { formatMessage } = useAppIntl();
  const { label: name, phase, previewUrl } = item;
  return (
    <li aria-busy data-tip={name} className={TILE}>
      <div className={FACE}>
        {previewUrl && <img src={previewUrl} alt="" className="size-full object-cover opacity-60" />}
      </div>
      <div
        role="status"
        aria-label={formatMessage(MESSAGES.pending, { name, phase })}
        className="absolute inset-0 grid place-items-center"
      >
        <Spinner className="size-6" />
      </div>
      <CornerButton label={formatMessage(MESSAGES.cancel, { name })} onClick={onCancel} />
    </li>
  );
}

const Badge = ({ className, children }: { readonly className: string; readonly children: ReactNode }) => (
  <span className={cn('absolute rounded-xs bg-black/60 px-1 text-2xs font-semibold text-white', className)}>
    {children}
  </span>
);

const CornerButton = ({ label, onClick }: { readonly label: string; readonly onClick: () => void }) => (
  <button
    type="button"
    aria-label={label}
    data-tip={label}
    onClick={onClick}
    className="absolute -top-2.5 -right-2.5 grid size-8 place-items-center touch:-top-4 touch:-right-4 touch:size-11"
  >
    <span className="grid size-5.5 place-items-center rounded-full bg-popover text-foreground ring-1 ring-line">
      <X aria-hidden className="size-3.5 stroke-2" />
    </span>
  </button>
);

/** What is in a file, as far as a small square can show it. */
export function AttachmentThumbnail({ item }: { readonly item: Attachment }) {
  const mime = entryOf(item.entries, 'm') ?? '';
  if (mime.startsWith('image/')) return <AttachmentImage item={item} />;
  const Icon = mime.startsWith('video/') ? Play : mime.startsWith('audio/') ? Music : FileText;
  return (
    <span className="flex size-full flex-col items-center justify-center gap-1 p-1.5">
      <Icon aria-hidden className="size-5 flex-none" />
      <span className="line-clamp-2 text-2xs wrap-anywhere">{item.label}</span>
    </span>
  );
}

function AttachmentImage({ item }: { readonly item: Attachment }) {
  const { formatMessage } = useAppIntl();
  const { failed, onError, resolved } = useMediaWithFallback({
    url: item.url,
    encryption: item.encryption,
    mime: entryOf(item.entries, 'm'),
  });
  if (failed || resolved.status !== 'ready') {
    return (
      <span className="grid size-full place-items-center">
        {failed || resolved.status === 'error' ? (
          <ImageOff aria-hidden className="size-5" />
        ) : (
          <Spinner className="size-5" />
        )}
      </span>
    );
  }
  const alt = entryOf(item.entries, 'alt') ?? formatMessage(MESSAGES.attachment);
  return <img src={resolved.src} alt={alt} onError={onError} className="size-full object-cover" />;
}
