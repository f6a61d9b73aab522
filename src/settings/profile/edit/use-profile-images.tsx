import { useEffect, useRef, useState, type ChangeEvent, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ImageCropDialog } from '#src/media/crop/image-crop-dialog.tsx';
import { ANIMATION_SNIFF_BYTES, isAnimatedImage } from '#src/media/pictures/is-animated-image.ts';
import { useUploadProfileImage, type ProfileImage } from '#src/media/upload/use-upload-file.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

export type ImageField = 'picture' | 'banner';

const MESSAGES = messageDescriptorMap({
  cropPicture: { id: 'profileSettings.cropPicture', defaultMessage: 'Crop Profile Picture' },
  cropBanner: { id: 'profileSettings.cropBanner', defaultMessage: 'Crop Banner' },
  uploaded: { id: 'profileSettings.uploaded', defaultMessage: 'Uploaded' },
  pictureUpdated: { id: 'profileSettings.pictureUpdated', defaultMessage: 'Profile picture updated' },
  bannerUpdated: { id: 'profileSettings.bannerUpdated', defaultMessage: 'Banner updated' },
  uploadFailed: { id: 'profileSettings.uploadFailed', defaultMessage: 'Upload failed' },
  pleaseTryAgain: { id: 'profileSettings.pleaseTryAgain', defaultMessage: 'Please try again.' },
});

/** Width by height. */
const ASPECTS: Readonly<Record<ImageField, number>> = { picture: 1, banner: 3 };
const EXTENSIONS: Readonly<Record<string, string>> = { 'image/gif': 'gif', 'image/png': 'png' };

interface Crop {
  readonly field: ImageField;
  readonly file: File;
  readonly url: string;
}

export interface ProfileImages {
  /** Lets the person choose a file. */
  readonly pick: (field: ImageField) => void;
  readonly isUploading: boolean;
  /** What choosing and cropping needs on the page. */
  readonly dialog: ReactNode;
}

/** A new picture or banner: chosen, cropped, and on the account's media servers before anybody hears of it. */
export function useProfileImages(onUploaded: (field: ImageField, image: ProfileImage) => void): ProfileImages {
  const { formatMessage } = useAppIntl();
  const input = useRef<HTMLInputElement>(null);
  const field = useRef<ImageField>('picture');
  const { isPending, upload } = useUploadProfileImage();
  const [crop, setCrop] = useState<Crop>();
  useEffect(() => () => URL.revokeObjectURL(crop?.url ?? ''), [crop]);

  const send = async (to: ImageField, file: File) => {
    try {
      onUploaded(to, await upload(file));
      const done = to === 'picture' ? MESSAGES.pictureUpdated : MESSAGES.bannerUpdated;
      toast({ title: formatMessage(MESSAGES.uploaded), description: formatMessage(done) });
    } catch {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.uploadFailed),
        description: formatMessage(MESSAGES.pleaseTryAgain),
      });
    }
  };
  const onChosen = async (event: ChangeEvent<HTMLInputElement>) => {
    const [file] = event.currentTarget.files ?? [];
    // The same file can be chosen again.
    event.currentTarget.value = '';
    if (!file) return;
    const to = field.current;
    if (await canCrop(file)) setCrop({ field: to, file, url: URL.createObjectURL(file) });
    else await send(to, file);
  };
  const dialog = (
    <>
      <input ref={input} type="file" accept="image/*" hidden onChange={(event) => void onChosen(event)} />
      {crop && (
        <ImageCropDialog
          open
          imageSrc={crop.url}
          aspect={ASPECTS[crop.field]}
          title={formatMessage(crop.field === 'picture' ? MESSAGES.cropPicture : MESSAGES.cropBanner)}
          originalFile={crop.file}
          onCancel={() => setCrop(undefined)}
          onCrop={(picture) => {
            setCrop(undefined);
            void send(crop.field, named(picture, crop.field));
          }}
        />
      )}
    </>
  );
  return {
    dialog,
    isUploading: isPending,
    pick: (next) => {
      field.current = next;
      input.current?.click();
    },
  };
}

/** Of moving pictures only GIFs can be cropped. */
async function canCrop(file: File): Promise<boolean> {
  if (file.type === 'image/gif') return true;
  const head = new Uint8Array(await file.slice(0, ANIMATION_SNIFF_BYTES).arrayBuffer());
  return !isAnimatedImage(file.type, head);
}

function named(picture: Blob, field: ImageField): File {
  const type = picture.type || 'image/jpeg';
  return new File([picture], `${field}.${EXTENSIONS[type] ?? 'jpg'}`, { type });
}
