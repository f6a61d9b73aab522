import { Eye, EyeOff, Pencil, Trash2, X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { LightboxItem } from '#src/media/lightbox/types.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UNTIL_RELOAD } from '../../timeline/dom-attributes.ts';
import { leaveFocusToText } from '../text/leave-focus-to-text.ts';
import { entryOf, type AttachmentChange } from './attachment-entries.ts';
import { AttachmentThumbnail } from './attachment-thumbnail.tsx';
import { isStored, type Attachment, type PendingUpload, type TrayItem } from './types.ts';

const AttachmentEditDialog = lazyPart(
  'page',
  async () => (await import('./attachment-edit-dialog.tsx')).AttachmentEditDialog,
);

const Lightbox = lazyPart('page', async () => (await import('#src/media/lightbox/lightbox.tsx')).Lightbox);

const MESSAGES = messageDescriptorMap({
  label: { id: 'attachmentTray.label', defaultMessage: 'Attachments' },
  preview: { id: 'attachmentTray.previewNamed', defaultMessage: 'Preview {name}' },
  editAttachment: { id: 'attachmentTray.editAttachment', defaultMessage: 'Edit attachment' },
  removeAttachment: { id: 'attachmentTray.removeAttachment', defaultMessage: 'Remove attachment' },
  pendingProgress: {
    id: 'attachmentTray.pendingProgress',
    defaultMessage: '{name}: {phase, select, uploading {Uploading} other {Preparing}} {percent}%',
  },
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
});

export interface AttachmentTrayProps {
  readonly items: readonly TrayItem[];
  readonly onCancel: (id: number) => void;
  readonly onRemove: (url: string) => void;
  readonly onChange: (url: string, change: AttachmentChange) => void;
  readonly onReplace: (url: string, file: File) => void;
}

/** The files attached to the current message. */
export function AttachmentTray({ items, onCancel, onRemove, onChange, onReplace }: AttachmentTrayProps) {
  const { formatMessage } = useAppIntl();
  const [editedUrl, setEditedUrl] = useState<string>();
  const [seenUrl, setSeenUrl] = useState<string>();
  if (items.length === 0) return null;
  const attachments = items.filter((item) => item.kind === 'attachment');
  const edited = attachments.find(({ url }) => url === editedUrl);
  const seen = attachments.filter(canBeSeen);
  const at = seen.findIndex(({ url }) => url === seenUrl);
  const show = (index: number) => setSeenUrl(seen[index]?.url);
  return (
    <>
      <ul
        {...(!items.some(isStored) && { [UNTIL_RELOAD]: '' })}
        aria-label={formatMessage(MESSAGES.label)}
        className="flex gap-2.5 overflow-x-auto px-1 pt-2.5 pb-2"
      >
        {items.map((item) =>
          item.kind === 'pending' ? (
            <PendingTile key={`pending ${item.id}`} item={item} onCancel={() => onCancel(item.id)} />
          ) : (
            <AttachmentTile
              key={item.url}
              item={item}
              onPreview={() => setSeenUrl(item.url)}
              onEdit={() => setEditedUrl(item.url)}
              onRemove={() => onRemove(item.url)}
              onChange={(change) => onChange(item.url, change)}
            />
          ),
        )}
      </ul>
      {edited && (
        <AskedPart onFailure={() => setEditedUrl(undefined)}>
          <AttachmentEditDialog
            key={edited.url}
            item={edited}
            onPreview={() => {
              setEditedUrl(undefined);
              setSeenUrl(edited.url);
            }}
            onClose={() => setEditedUrl(undefined)}
            onRemove={() => onRemove(edited.url)}
            onChange={(change) => onChange(edited.url, change)}
            onReplace={(file) => onReplace(edited.url, file)}
          />
        </AskedPart>
      )}
      {at >= 0 && (
        <AskedPart onFailure={() => setSeenUrl(undefined)}>
          <Lightbox
            media={seen.map(asLightboxItem)}
            currentIndex={at}
            onClose={() => setSeenUrl(undefined)}
            onNext={() => show(at + 1)}
            onPrev={() => show(at - 1)}
          />
        </AskedPart>
      )}
    </>
  );
}

const canBeSeen = ({ entries }: Attachment): boolean => /^(?:image|video)\//.test(entryOf(entries, 'm') ?? '');

const asLightboxItem = ({ url, encryption, entries }: Attachment): LightboxItem => ({
  url,
  encryption,
  mime: entryOf(entries, 'm'),
  dim: entryOf(entries, 'dim'),
  blurhash: entryOf(entries, 'blurhash'),
  alt: entryOf(entries, 'alt'),
});

const passFocusToText = (tile: HTMLElement | null) => () => leaveFocusToText(tile);

const TILE = 'relative size-24 flex-none md:size-28';
const THUMBNAIL = 'size-full overflow-hidden rounded-md bg-wash-2';

interface AttachmentTileProps {
  readonly item: Attachment;
  readonly onPreview: () => void;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
  readonly onChange: (change: AttachmentChange) => void;
}

function AttachmentTile({ item, onPreview, onEdit, onRemove, onChange }: AttachmentTileProps) {
  const { formatMessage } = useAppIntl();
  const isTouch = useIsCoarsePointer();
  const { entries, label: name } = item;
  const isSpoiler = entryOf(entries, 'content-warning') !== undefined;
  const action = formatMessage(isSpoiler ? MESSAGES.removeSpoiler : MESSAGES.markSpoiler);
  const opens = !isTouch && canBeSeen(item);
  return (
    <li ref={passFocusToText} className={cn(TILE, 'group/tile')}>
      <button
        type="button"
        data-tip={name}
        aria-label={formatMessage(opens ? MESSAGES.preview : MESSAGES.edit, { name })}
        onClick={opens ? onPreview : onEdit}
        className={cn(THUMBNAIL, 'relative block', opens && 'cursor-zoom-in')}
      >
        <AttachmentThumbnail item={item} />
        {isSpoiler && (
          <span className="absolute inset-0 grid place-items-center bg-black/50 text-2xs font-semibold text-white backdrop-blur-md">
            {formatMessage(MESSAGES.spoilerBadge)}
          </span>
        )}
        {entryOf(entries, 'alt') && <Badge className="top-1 left-1">{formatMessage(MESSAGES.altBadge)}</Badge>}
        {isTouch && (
          <Badge className="bottom-1 left-1 py-1">
            <Pencil aria-hidden className="size-3" />
          </Badge>
        )}
      </button>
      {canBeSeen(item) && (
        <button
          type="button"
          aria-pressed={isSpoiler}
          aria-label={formatMessage(MESSAGES.spoilerToggle, { action, name })}
          data-tip={action}
          onClick={() => onChange({ spoiler: !isSpoiler })}
          className="absolute right-0 bottom-0 grid size-8 place-items-end p-1 touch:size-11"
        >
          <span
            className={cn(
              'grid size-7 place-items-center rounded-full',
              isSpoiler ? 'bg-primary text-primary-foreground' : 'bg-black/60 text-white',
            )}
          >
            {isSpoiler ? <EyeOff aria-hidden className="size-4" /> : <Eye aria-hidden className="size-4" />}
          </span>
        </button>
      )}
      {isTouch ? (
        <CornerButton label={formatMessage(MESSAGES.remove, { name })} onClick={onRemove} />
      ) : (
        <div className="absolute top-1 right-1 flex rounded-md bg-popover opacity-0 ring-1 ring-line group-focus-within/tile:opacity-100 group-hover/tile:opacity-100">
          <IconButton label={formatMessage(MESSAGES.editAttachment)} onClick={onEdit} className="size-7">
            <Pencil className="size-4" />
          </IconButton>
          <IconButton
            label={formatMessage(MESSAGES.removeAttachment)}
            onClick={onRemove}
            className="size-7 hover:text-destructive"
          >
            <Trash2 className="size-4" />
          </IconButton>
        </div>
      )}
    </li>
  );
}

function PendingTile({ item, onCancel }: { readonly item: PendingUpload; readonly onCancel: () => void }) {
  const { formatMessage } = useAppIntl();
  const { label: name, phase, previewUrl, progress } = item;
  const percent =
    phase === 'processing' && progress !== undefined ? Math.round(Math.min(1, Math.max(0, progress)) * 100) : undefined;
  const state =
    percent === undefined
      ? formatMessage(MESSAGES.pending, { name, phase })
      : formatMessage(MESSAGES.pendingProgress, { name, phase, percent });
  return (
    <li ref={passFocusToText} aria-busy data-tip={name} className={TILE}>
      <div className={THUMBNAIL}>
        {previewUrl && <img src={previewUrl} alt="" decoding="async" className="size-full object-cover opacity-60" />}
      </div>
      <div role="status" aria-label={state} className="absolute inset-0 grid place-items-center">
        {percent === undefined ? <Spinner className="size-6" /> : <ProgressRing percent={percent} />}
      </div>
      <CornerButton label={formatMessage(MESSAGES.cancel, { name })} onClick={onCancel} />
    </li>
  );
}

const RING_RADIUS = 19;
const RING_LENGTH = 2 * Math.PI * RING_RADIUS;

const ProgressRing = ({ percent }: { readonly percent: number }) => (
  <span className="relative grid size-11 place-items-center rounded-full bg-black/60 text-white">
    <svg aria-hidden viewBox="0 0 44 44" className="absolute inset-0 -rotate-90 fill-none stroke-3">
      <circle cx="22" cy="22" r={RING_RADIUS} className="stroke-white/25" />
      <circle
        cx="22"
        cy="22"
        r={RING_RADIUS}
        strokeLinecap="round"
        strokeDasharray={RING_LENGTH}
        strokeDashoffset={RING_LENGTH * (1 - percent / 100)}
        className="stroke-current transition-[stroke-dashoffset] duration-200"
      />
    </svg>
    <span className="num text-2xs font-semibold">{percent}%</span>
  </span>
);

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
