import { Copy, Download, Maximize2, Share2 } from 'lucide-react';
import { cachedAttachmentUrl, openEncryptedAttachment } from '#src/core/media/attachment-urls.ts';
import { canCopyImage } from '#src/core/media/can-copy-image.ts';
import { checkedMediaObjectUrl } from '#src/core/media/media-cache.ts';
import { promisedHash } from '#src/core/media/media-urls.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { canShareFiles } from '#src/media/device/can-share.ts';
import { copyPicture, MEDIA_ACTION_MESSAGES, saveMedia, shareMedia } from '#src/media/device/media-actions.ts';
import type { MenuAction } from '#src/media/menu/chat-image-menu.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { ImageOriginal } from './use-content-image-source.ts';
import { OPEN_IMAGE } from './use-image-actions.ts';

const MESSAGES = messageDescriptorMap({
  loadFailed: { id: 'chatContent.loadFailedTitle', defaultMessage: "Couldn't load this image" },
  loadFailedDescription: { id: 'chatContent.loadFailedDescription', defaultMessage: 'Please try again.' },
});

/** The menu actions for an image. */
export function imageMenu(original: ImageOriginal, onOpen: () => void): MenuAction[] {
  const { image } = original;
  const withSource = (act: (src: string) => Promise<void>) => async () => {
    const src = await openOriginal(original).catch(() => undefined);
    if (src !== undefined) return act(src);
    const [title, description] = [translate(MESSAGES.loadFailed), translate(MESSAGES.loadFailedDescription)];
    toast({ variant: 'destructive', title, description });
  };
  const save = withSource((src) => saveMedia('image', src, image));
  const share = withSource((src) => shareMedia('image', src, image));
  const copy = withSource(copyPicture);
  return [
    { id: 'img-open', label: translate(OPEN_IMAGE), icon: Maximize2, onSelect: onOpen },
    { id: 'img-save', label: translate(MEDIA_ACTION_MESSAGES.saveImage), icon: Download, onSelect: () => void save() },
    ...(canShareFiles()
      ? [
          {
            id: 'img-share',
            label: translate(MEDIA_ACTION_MESSAGES.share, { noun: 'image' }),
            icon: Share2,
            onSelect: () => void share(),
          },
        ]
      : []),
    ...(canCopyImage()
      ? [{ id: 'img-copy', label: translate(MEDIA_ACTION_MESSAGES.copyImage), icon: Copy, onSelect: () => void copy() }]
      : []),
  ];
}

async function openOriginal({ image, shown, sources, servers }: ImageOriginal): Promise<string | undefined> {
  const { url, encryption, mime } = image;
  const [first, ...alternates] = sources;
  const opened = shown ?? cachedAttachmentUrl(url, encryption);
  if (opened || first === undefined) return opened;
  if (encryption?.algorithm) return openEncryptedAttachment(first, encryption, mime, { alternates });
  const hash = promisedHash(first, servers);
  return hash ? checkedMediaObjectUrl(first, hash) : first;
}
