import { useEffect, useRef, useState, type ChangeEvent, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ImageCropDialog } from '#src/media/crop/image-crop-dialog.tsx';
import { ANIMATION_SNIFF_BYTES, isAnimatedImage } from '#src/media/pictures/is-animated-image.ts';

export type ImageField = 'picture' | 'banner';

const MESSAGES = messageDescriptorMap({
  picture: { id: 'profileSettings.cropPicture', defaultMessage: 'Crop Profile Picture' },
  banner: { id: 'profileSettings.cropBanner', defaultMessage: 'Crop Banner' },
});

/** Width divided by height. */
const ASPECTS: Readonly<Record<ImageField, number>> = { picture: 1, banner: 3 };
const EXTENSIONS: Readonly<Record<string, string>> = { 'image/gif': 'gif', 'image/png': 'png' };

interface Crop {
  readonly field: ImageField;
  readonly file: File;
  readonly url: string;
}

export interface PickedImages {
  /** Opens the file picker. */
  readonly pick: (field: ImageField) => void;
  /** Must be rendered: the file input and the cropping dialog. */
  readonly dialog: ReactNode;
}

/** Lets the user choose and crop a new profile picture or banner. */
export function usePickedImage(onPicked: (field: ImageField, file: File) => void): PickedImages {
  const { formatMessage } = useAppIntl();
  const input = useRef<HTMLInputElement>(null);
  const field = useRef<ImageField>('picture');
  const [crop, setCrop] = useState<Crop>();
  useEffect(() => () => URL.revokeObjectURL(crop?.url ?? ''), [crop]);

  const onChosen = async (event: ChangeEvent<HTMLInputElement>) => {
    const [file] = event.currentTarget.files ?? [];
    // Allows choosing the same file again.
    event.currentTarget.value = '';
    if (!file) return;
    const to = field.current;
    if (await canCrop(file)) setCrop({ field: to, file, url: URL.createObjectURL(file) });
    else onPicked(to, file);
  };
  const dialog = (
    <>
      <input ref={input} type="file" accept="image/*" hidden onChange={(event) => void onChosen(event)} />
      {crop && (
        <ImageCropDialog
          open
          imageSrc={crop.url}
          aspect={ASPECTS[crop.field]}
          title={formatMessage(MESSAGES[crop.field])}
          originalFile={crop.file}
          onCancel={() => setCrop(undefined)}
          onCrop={(picture) => {
            setCrop(undefined);
            onPicked(crop.field, named(picture, crop.field));
          }}
        />
      )}
    </>
  );
  return {
    dialog,
    pick: (next) => {
      field.current = next;
      input.current?.click();
    },
  };
}

/** GIFs are the only animated images that can be cropped. */
async function canCrop(file: File): Promise<boolean> {
  if (file.type === 'image/gif') return true;
  const head = new Uint8Array(await file.slice(0, ANIMATION_SNIFF_BYTES).arrayBuffer());
  return !isAnimatedImage(file.type, head);
}

function named(picture: Blob, field: ImageField): File {
  const type = picture.type || 'image/jpeg';
  return new File([picture], `${field}.${EXTENSIONS[type] ?? 'jpg'}`, { type });
}
