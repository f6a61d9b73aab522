// Saves, shares and copies media. All functions show the result in a toast and never reject.
import { copyImage } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { downloadLocationText, downloadUrl } from './save-to-device.ts';
import { shareFileFromUrl } from './share.ts';

export const MEDIA_ACTION_MESSAGES = messageDescriptorMap({
  download: {
    id: 'lightbox.downloadNoun',
    defaultMessage: '{noun, select, video {Download video} audio {Download audio} other {Download image}}',
  },
  saveImage: { id: 'lightbox.saveImage', defaultMessage: 'Save image' },
  share: { id: 'lightbox.shareNoun', defaultMessage: '{noun, select, video {Share video} other {Share image}}' },
  copyImage: { id: 'lightbox.copyImage', defaultMessage: 'Copy image' },
});

const MESSAGES = messageDescriptorMap({
  saved: { id: 'lightbox.saved', defaultMessage: 'Saved' },
  opened: { id: 'lightbox.openedInNewTab', defaultMessage: 'Opened in a new tab' },
  openedInstead: {
    id: 'lightbox.openedInstead',
    defaultMessage:
      "{noun, select, video {This video couldn't be saved directly, so it opened instead.} audio {This audio couldn't be saved directly, so it opened instead.} other {This image couldn't be saved directly, so it opened instead.}}",
  },
  downloadFailed: { id: 'lightbox.downloadFailed', defaultMessage: 'Download failed' },
  saveFailed: {
    id: 'lightbox.saveFailed',
    defaultMessage:
      '{noun, select, video {Could not save this video. Please try again.} audio {Could not save this audio. Please try again.} other {Could not save this image. Please try again.}}',
  },
  shareFailed: {
    id: 'lightbox.shareFailed',
    defaultMessage: "{noun, select, video {Couldn't share this video} other {Couldn't share this image}}",
  },
  tryDownloading: { id: 'lightbox.tryDownloading', defaultMessage: 'Try downloading it instead.' },
  copied: { id: 'lightbox.copiedDescription', defaultMessage: 'The image is on your clipboard.' },
  copyFailed: { id: 'lightbox.copyFailed', defaultMessage: "Couldn't copy this image" },
  copyFailedDescription: {
    id: 'lightbox.copyFailedDescription',
    defaultMessage: 'Try downloading or sharing it instead.',
  },
});

export type MediaNoun = 'image' | 'video' | 'audio';

/** What is known about a file, in addition to the URL that loads it. */
export interface MediaIdentity {
  /** Determines the file name. */
  readonly url: string;
  readonly mime?: string | undefined;
}

export async function saveMedia(noun: MediaNoun, src: string, { url, mime }: MediaIdentity): Promise<void> {
  try {
    const result = await downloadUrl(src, { nameHint: url, mime });
    if (result.status === 'downloaded') {
      toast({ title: translate(MESSAGES.saved), description: downloadLocationText(result.location) });
    } else {
      toast({ title: translate(MESSAGES.opened), description: translate(MESSAGES.openedInstead, { noun }) });
    }
  } catch {
    const [title, description] = [translate(MESSAGES.downloadFailed), translate(MESSAGES.saveFailed, { noun })];
    toast({ variant: 'destructive', title, description });
  }
}

export async function shareMedia(noun: 'image' | 'video', src: string, { url, mime }: MediaIdentity): Promise<void> {
  const dialogTitle = translate(MEDIA_ACTION_MESSAGES.share, { noun });
  if (await shareFileFromUrl(src, { nameHint: url, mime, dialogTitle })) return;
  const [title, description] = [translate(MESSAGES.shareFailed, { noun }), translate(MESSAGES.tryDownloading)];
  toast({ variant: 'destructive', title, description });
}

export async function copyPicture(src: string): Promise<void> {
  try {
    await copyImage(src);
    toast({ title: translate(COMMON_MESSAGES.copied), description: translate(MESSAGES.copied) });
  } catch {
    const [title, description] = [translate(MESSAGES.copyFailed), translate(MESSAGES.copyFailedDescription)];
    toast({ variant: 'destructive', title, description });
  }
}
