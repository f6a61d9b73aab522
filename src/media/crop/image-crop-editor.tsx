import {
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  Crop,
  CaretsToAxisDashedVertical,
  RotateCw,
  Undo2,
} from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { centeredCrop, rotatedSize, type CropRect, type Rotation, type Size } from './crop-geometry.ts';
import { CropStage } from './crop-stage.tsx';
import { renderCrop } from './render-crop.ts';
import { useQuickPicture } from './use-quick-picture.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'imageCropDialog.title', defaultMessage: 'Crop Image' },
  reset: { id: 'imageCropDialog.reset', defaultMessage: 'Reset' },
  apply: { id: 'imageCropDialog.apply', defaultMessage: 'Apply crop' },
  processing: { id: 'imageCropDialog.processing', defaultMessage: 'Processing…' },
  edgeLeft: { id: 'imageCropDialog.edgeLeft', defaultMessage: 'Align crop to left edge' },
  edgeTop: { id: 'imageCropDialog.edgeTop', defaultMessage: 'Align crop to top edge' },
  edgeRight: { id: 'imageCropDialog.edgeRight', defaultMessage: 'Align crop to right edge' },
  edgeBottom: { id: 'imageCropDialog.edgeBottom', defaultMessage: 'Align crop to bottom edge' },
  rotate: { id: 'messageImageEditor.rotate', defaultMessage: 'Rotate' },
  mirror: { id: 'messageImageEditor.mirror', defaultMessage: 'Mirror' },
  original: { id: 'messageImageEditor.original', defaultMessage: 'Original' },
  error: {
    id: 'messageImageEditor.error',
    defaultMessage: "Couldn't edit this photo. Try again or add the original.",
  },
});

export interface ImageCropEditorProps {
  readonly imageSrc: string;
  /** Width divided by height. Undefined allows any shape. */
  readonly aspect?: number | undefined;
  readonly title?: string | undefined;
  /** Longest side of the new image, in pixels. */
  readonly maxEdge?: number | undefined;
  /** Returned if nothing was changed. */
  readonly originalFile?: File | undefined;
  readonly onCancel: () => void;
  readonly onCrop: (picture: Blob) => void;
}

/** Crops, rotates and mirrors one image. For another image, it has to be mounted again. */
export function ImageCropEditor(props: ImageCropEditorProps) {
  const { aspect, imageSrc, maxEdge, onCancel, onCrop, originalFile } = props;
  const { formatMessage } = useAppIntl();
  const [chosen, setCrop] = useState<CropRect>();
  const [rotation, setRotation] = useState<Rotation>(0);
  const [mirror, setMirror] = useState(false);
  const [hasCropFailed, setCropFailed] = useState(false);
  const [isBusy, setBusy] = useState(false);

  const shown = useQuickPicture(imageSrc);
  const picture = shown === 'failed' ? undefined : shown;
  const source = picture?.size;
  const hasFailed = hasCropFailed || shown === 'failed';
  const bounds = source && rotatedSize(source, rotation);
  const crop = chosen ?? (bounds && centeredCrop(bounds, aspect));
  const title = props.title ?? formatMessage(MESSAGES.title);
  const isIdle = crop !== undefined && !isBusy;

  const turnTo = (next: Rotation) => {
    setRotation(next);
    setCrop(undefined);
  };
  const align = (edge: (crop: CropRect, bounds: Size) => Partial<CropRect>) => () => {
    if (crop && bounds) setCrop({ ...crop, ...edge(crop, bounds) });
  };
  const apply = async () => {
    if (!crop || !source || isBusy) return;
    setCropFailed(false);
    const isWhole = crop.x === 0 && crop.y === 0 && crop.width === source.width && crop.height === source.height;
    if (originalFile && isWhole && rotation === 0 && !mirror) return onCrop(originalFile);
    setBusy(true);
    try {
      onCrop(await renderCrop(imageSrc, crop, maxEdge, rotation, mirror));
    } catch (error) {
      console.warn('A picture could not be cropped:', error);
      setCropFailed(true);
    }
    setBusy(false);
  };

  const tools = [
    { label: MESSAGES.rotate, Icon: RotateCw, onClick: () => turnTo(((rotation + 90) % 360) as Rotation) },
    { label: MESSAGES.mirror, Icon: CaretsToAxisDashedVertical, onClick: () => setMirror(!mirror) },
    {
      label: MESSAGES.reset,
      Icon: Undo2,
      onClick: () => {
        turnTo(0);
        setMirror(false);
      },
    },
    { label: MESSAGES.edgeLeft, Icon: AlignStartVertical, onClick: align(() => ({ x: 0 })) },
    { label: MESSAGES.edgeTop, Icon: AlignStartHorizontal, onClick: align(() => ({ y: 0 })) },
    {
      label: MESSAGES.edgeRight,
      Icon: AlignEndVertical,
      onClick: align(({ width }, { width: whole }) => ({ x: whole - width })),
    },
    {
      label: MESSAGES.edgeBottom,
      Icon: AlignEndHorizontal,
      onClick: align(({ height }, { height: whole }) => ({ y: whole - height })),
    },
  ];

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isBusy && onCancel()}>
      <DialogContent
        aria-describedby={undefined}
        hideClose={isBusy}
        className="max-w-160 gap-3 p-4 sm:p-5"
        // The dialog can open while the user is typing. The first space must not press "Cancel".
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          (event.currentTarget as HTMLElement).focus();
        }}
        onKeyDown={({ currentTarget, key, target }) => key === 'Enter' && target === currentTarget && void apply()}
      >
        <DialogTitle className="chrome-title flex items-center gap-2 pe-10">
          <Crop aria-hidden />
          {title}
        </DialogTitle>
        {picture && source && crop ? (
          <CropStage
            imageSrc={picture.src}
            {...{ source, crop, rotation, mirror, aspect }}
            disabled={isBusy}
            onChange={setCrop}
          />
        ) : (
          <div className="grid h-[clamp(10rem,48dvh,30rem)] place-items-center bg-black text-white">
            {!hasFailed && <Spinner className="size-8" />}
          </div>
        )}
        <div className="flex justify-center">
          {tools.map(({ label, Icon, onClick }, at) => (
            <IconButton
              key={label.id}
              label={formatMessage(label)}
              disabled={!isIdle}
              onClick={onClick}
              className={at === 3 ? 'ms-auto' : ''}
            >
              <Icon />
            </IconButton>
          ))}
        </div>
        {hasFailed && <ErrorLine>{formatMessage(MESSAGES.error)}</ErrorLine>}
        <div className="flex flex-wrap justify-end gap-2">
          <Button variant="ghost" disabled={isBusy} onClick={onCancel}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          {originalFile && (
            <Button disabled={isBusy} onClick={() => onCrop(originalFile)}>
              {formatMessage(MESSAGES.original)}
            </Button>
          )}
          <Button variant="primary" busy={isBusy} disabled={!crop} onClick={() => void apply()}>
            {formatMessage(isBusy ? MESSAGES.processing : MESSAGES.apply)}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
