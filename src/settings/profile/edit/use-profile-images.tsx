import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useUploadProfileImage, type ProfileImage } from '#src/media/upload/use-upload-file.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { usePickedImage, type ImageField, type PickedImages } from './use-picked-image.tsx';

const MESSAGES = messageDescriptorMap({
  uploaded: { id: 'profileSettings.uploaded', defaultMessage: 'Uploaded' },
  pictureUpdated: { id: 'profileSettings.pictureUpdated', defaultMessage: 'Profile picture updated' },
  bannerUpdated: { id: 'profileSettings.bannerUpdated', defaultMessage: 'Banner updated' },
  uploadFailed: { id: 'profileSettings.uploadFailed', defaultMessage: 'Upload failed' },
  pleaseTryAgain: { id: 'profileSettings.pleaseTryAgain', defaultMessage: 'Please try again.' },
});

export interface ProfileImages extends PickedImages {
  readonly isUploading: boolean;
}

/**
 * A new profile picture or banner: chosen, cropped, and uploaded to the account's media servers before `onUploaded` is
 * called.
 */
export function useProfileImages(onUploaded: (field: ImageField, image: ProfileImage) => void): ProfileImages {
  const { formatMessage } = useAppIntl();
  const { isPending, upload } = useUploadProfileImage();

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
  const images = usePickedImage((field, file) => void send(field, file));
  return { ...images, isUploading: isPending };
}
