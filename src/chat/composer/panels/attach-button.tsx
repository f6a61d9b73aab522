import { Camera, File as FileIcon, Image, Plus, Upload } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { galleryItemFile, isMediaGalleryAvailable, type GalleryItem } from '#src/media/device/device-gallery.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { SourceOptions, UploadSource } from '../attach/types.ts';
import type { AttachTile } from '../sheet/attach-tiles.tsx';
import { MoreMenu } from './more-menu.tsx';

const AttachSheet = lazyPart('elsewhere', async () => (await import('../sheet/attach-sheet.tsx')).AttachSheet);

const MESSAGES = messageDescriptorMap({
  attach: { id: 'chatComposer.attach', defaultMessage: 'Attach' },
  uploadFile: { id: 'chatComposer.uploadFile', defaultMessage: 'Upload a file' },
  gallery: { id: 'chatComposer.gallery', defaultMessage: 'Gallery' },
  photos: { id: 'chatComposer.photos', defaultMessage: 'Photos' },
  camera: { id: 'chatComposer.camera', defaultMessage: 'Camera' },
  file: { id: 'chatComposer.file', defaultMessage: 'File' },
});

/** What a chat can attach beside files. */
export interface AttachOffers {
  readonly actions?: readonly AttachTile[] | undefined;
  readonly apps?: readonly AttachTile[] | undefined;
  /** On touch screens, a picker shown below the apps. It calls `onPicked` after a game has been picked. */
  readonly gamePicker?: ((onPicked: () => void) => ReactNode) | undefined;
}

export interface AttachButtonProps {
  readonly offers?: AttachOffers | undefined;
  /** Why the user can't attach files. */
  readonly refusal?: string | undefined;
  readonly onPick: (sources: readonly UploadSource[], options?: SourceOptions) => void;
}

/** The button for everything that can be attached: opens a sheet on touch screens, otherwise a menu. */
export function AttachButton({ offers = {}, onPick, refusal }: AttachButtonProps) {
  const { actions = [], apps = [], gamePicker } = offers;
  const { formatMessage } = useAppIntl();
  const isTouch = useIsCoarsePointer();
  const input = useRef<HTMLInputElement>(null);
  const [sheet, setSheet] = useState<'open' | 'closed'>();

  const choose = (accept = '', fromCamera = false) => {
    if (refusal) toast({ title: refusal });
    if (refusal || !input.current) return;
    input.current.accept = accept;
    input.current.multiple = !fromCamera;
    if (fromCamera) input.current.setAttribute('capture', 'environment');
    else input.current.removeAttribute('capture');
    input.current.click();
  };
  const others = [...actions, ...apps];
  const upload: AttachTile = {
    id: 'upload',
    label: formatMessage(MESSAGES.uploadFile),
    icon: <Upload />,
    onSelect: () => choose(),
  };
  const photos: AttachTile = {
    id: 'photos',
    label: formatMessage(isMediaGalleryAvailable() ? MESSAGES.gallery : MESSAGES.photos),
    icon: <Image />,
    onSelect: () => choose('image/*,video/*'),
  };
  const camera: AttachTile = {
    id: 'camera',
    label: formatMessage(MESSAGES.camera),
    icon: <Camera />,
    onSelect: () => choose('image/*', true),
  };
  const file: AttachTile = { ...upload, id: 'file', label: formatMessage(MESSAGES.file), icon: <FileIcon /> };
  return (
    <>
      {others.length > 0 && !isTouch ? (
        <MoreMenu actions={[upload, ...others]} />
      ) : (
        // With only one entry, the button acts directly instead of opening a menu.
        <IconButton
          label={formatMessage(MESSAGES.attach)}
          {...(isTouch && { ...wayTo(AttachSheet), 'aria-haspopup': 'dialog', 'aria-expanded': sheet === 'open' })}
          onClick={() => (isTouch ? setSheet('open') : choose())}
          className="size-9 rounded-md touch:size-11"
        >
          <Plus className="size-5" />
        </IconButton>
      )}
      <input
        ref={input}
        type="file"
        multiple
        hidden
        aria-label={formatMessage(MESSAGES.attach)}
        onChange={({ currentTarget }) => {
          onPick([...(currentTarget.files ?? [])]);
          currentTarget.value = ''; // Allows picking the same file again.
        }}
      />
      {sheet && (
        <AskedPart onFailure={() => setSheet(undefined)}>
          <AttachSheet
            open={sheet === 'open'}
            onOpenChange={(isOpen) => setSheet(isOpen ? 'open' : 'closed')}
            actions={[photos, camera, file, ...actions]}
            apps={apps}
            gamePicker={gamePicker?.(() => setSheet('closed'))}
            onPickGalleryItems={(items, options) => onPick(items.map(asSource), options)}
          />
        </AskedPart>
      )}
    </>
  );
}

/** Read only when the upload starts, because the user may have picked a hundred videos. */
const asSource = (item: GalleryItem): UploadSource => {
  const kind = item.video ? 'video' : 'image';
  return {
    name: item.name || kind,
    type: item.mime || `${kind}/*`,
    size: item.size || undefined,
    load: () => galleryItemFile(item),
  };
};
