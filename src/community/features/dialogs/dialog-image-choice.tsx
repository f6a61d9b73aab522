import { useState } from 'react';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { ImageCropDialog } from '#src/media/crop/image-crop-dialog.tsx';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';

const MESSAGES = messageDescriptorMap({
  image: { id: 'dialogs.image', defaultMessage: 'Image' },
  tooLarge: { id: 'dialogs.imageTooLarge', defaultMessage: 'Choose an image file up to 16 MB.' },
});
const MAX_BYTES = 16 * 2 ** 20;
const EDGE_PX = 512;

/** The new file comes before the stored picture. `null`: no picture. */
export interface ChosenPicture {
  readonly image?: EncryptedImageRef | null | undefined;
  readonly file?: File;
  /** A local URL that shows the file. */
  readonly preview?: string;
}

export interface DialogImageChoiceProps {
  readonly picture: ChosenPicture;
  readonly disabled: boolean;
  readonly onChange: (picture: ChosenPicture) => void;
}

/** Chooses the dialog's small square picture. */
export function DialogImageChoice({ disabled, onChange, picture }: DialogImageChoiceProps) {
  const { formatMessage } = useAppIntl();
  const [picked, setPicked] = useState<string>();
  const [isRefused, setRefused] = useState(false);
  const stored = useDecryptedImage(picture.file ? undefined : (picture.image ?? undefined));
  const src = picture.preview ?? stored;
  const hasPicture = picture.file !== undefined || Boolean(picture.image);
  const pick = (file: File | undefined) => {
    if (!file) return;
    const isFit = file.type.startsWith('image/') && file.size <= MAX_BYTES;
    setRefused(!isFit);
    if (isFit) setPicked(URL.createObjectURL(file));
  };
  const endCrop = () => {
    if (picked) URL.revokeObjectURL(picked);
    setPicked(undefined);
  };
  const change = (next: ChosenPicture) => {
    if (picture.preview) URL.revokeObjectURL(picture.preview);
    onChange(next);
  };
  return (
    <div
      role="group"
      aria-label={formatMessage(MESSAGES.image)}
      className="flex flex-wrap items-center gap-x-3 gap-y-1"
    >
      <span className="w-full font-medium">{formatMessage(MESSAGES.image)}</span>
      {src && <img src={src} alt="" className="size-16 rounded-sm object-cover" />}
      <label className="btn cut cursor-pointer has-focus-visible:outline-2 has-focus-visible:-outline-offset-3 has-disabled:opacity-60">
        {formatMessage(hasPicture ? COMMON_MESSAGES.edit : COMMON_MESSAGES.add)}
        <input
          type="file"
          accept="image/*"
          className="sr-only"
          disabled={disabled}
          onChange={({ currentTarget }) => {
            pick(currentTarget.files?.[0]);
            currentTarget.value = '';
          }}
        />
      </label>
      {hasPicture && (
        <Button variant="ghost" disabled={disabled} onClick={() => change({ image: null })}>
          {formatMessage(COMMON_MESSAGES.remove)}
        </Button>
      )}
      {isRefused && <ErrorLine className="w-full">{formatMessage(MESSAGES.tooLarge)}</ErrorLine>}
      <ImageCropDialog
        open={picked !== undefined}
        imageSrc={picked ?? ''}
        aspect={1}
        maxEdge={EDGE_PX}
        onCancel={endCrop}
        onCrop={(blob) => {
          endCrop();
          const file = new File([blob], 'dialog', { type: blob.type });
          change({ image: picture.image, file, preview: URL.createObjectURL(blob) });
        }}
      />
    </div>
  );
}
