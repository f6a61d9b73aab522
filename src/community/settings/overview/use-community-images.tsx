import { useEffect, useRef, useState, type ChangeEvent, type ReactNode } from 'react';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ImageCropDialog } from '#src/media/crop/image-crop-dialog.tsx';
import { encryptedUploadRefusedText } from '#src/media/upload/refusals.ts';
import { sealFile } from '#src/media/upload/seal-file.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  cropIcon: { id: 'communitySettingsView.cropIcon', defaultMessage: 'Crop icon' },
  cropBanner: { id: 'communitySettingsView.cropBanner', defaultMessage: 'Crop banner' },
  iconUpdated: { id: 'communitySettingsView.iconUpdated', defaultMessage: 'Icon updated' },
  bannerUpdated: { id: 'communitySettingsView.bannerUpdated', defaultMessage: 'Banner updated' },
  noUploadUrl: { id: 'communitySettingsView.noUploadUrl', defaultMessage: 'Upload returned no URL.' },
  uploadFailed: { id: 'communitySettingsView.uploadFailed', defaultMessage: 'Upload failed.' },
});

export type CommunityImage = 'icon' | 'banner';

const SHAPES = { icon: { aspect: 1, maxEdge: 512 }, banner: { aspect: 3, maxEdge: 1500 } } as const;

export interface CommunityImages {
  /** Opens the file picker. */
  readonly pick: (field: CommunityImage) => void;
  readonly isUploading: (field: CommunityImage) => boolean;
  /** Dialogs and inputs that the caller has to render. */
  readonly dialog: ReactNode;
}

/** Changes the community's icon and banner. The images are encrypted for the media servers. */
export function useCommunityImages(onError: (text: string | undefined) => void): CommunityImages {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { updateMetadata } = useCommunityMetadata(community);
  const { upload } = useMediaUploads();
  const input = useRef<HTMLInputElement>(null);
  const field = useRef<CommunityImage>('icon');
  const [crop, setCrop] = useState<{ readonly field: CommunityImage; readonly url: string }>();
  const [uploading, setUploading] = useState<readonly CommunityImage[]>([]);
  useEffect(() => () => URL.revokeObjectURL(crop?.url ?? ''), [crop]);

  const keepEncrypted = async (picture: Blob, to: CommunityImage): Promise<EncryptedImageRef> => {
    const { encryption, file } = await sealFile(new File([picture], to, { type: picture.type }), true);
    const [address] = await upload(new File([file], `${to}.enc`, { type: 'application/octet-stream' }));
    if (!address?.[1] || !encryption) throw new Error(translate(MESSAGES.noUploadUrl));
    return { url: address[1], key: encryption.key, nonce: encryption.nonce, hash: encryption.ox ?? '' };
  };
  const send = async (to: CommunityImage, picture: Blob) => {
    onError(undefined);
    setUploading((known) => [...known, to]);
    try {
      await updateMetadata({ [to]: await keepEncrypted(picture, to) });
      toast({ title: formatMessage(to === 'icon' ? MESSAGES.iconUpdated : MESSAGES.bannerUpdated) });
    } catch (error) {
      onError(encryptedUploadRefusedText(error) || reasonOr(error, formatMessage(MESSAGES.uploadFailed)));
    } finally {
      setUploading((known) => known.filter((each) => each !== to));
    }
  };
  const onChosen = (event: ChangeEvent<HTMLInputElement>) => {
    const [file] = event.currentTarget.files ?? [];
    // Allows choosing the same file again.
    event.currentTarget.value = '';
    if (file) setCrop({ field: field.current, url: URL.createObjectURL(file) });
  };
  return {
    isUploading: (each) => uploading.includes(each),
    pick: (next) => {
      field.current = next;
      input.current?.click();
    },
    dialog: (
      <>
        <input ref={input} type="file" accept="image/*" hidden onChange={onChosen} />
        {crop && (
          <ImageCropDialog
            open
            imageSrc={crop.url}
            {...SHAPES[crop.field]}
            title={formatMessage(crop.field === 'icon' ? MESSAGES.cropIcon : MESSAGES.cropBanner)}
            onCancel={() => setCrop(undefined)}
            onCrop={(picture) => {
              setCrop(undefined);
              void send(crop.field, picture);
            }}
          />
        )}
      </>
    ),
  };
}
