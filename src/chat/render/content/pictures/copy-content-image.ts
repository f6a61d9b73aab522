import { copyImage } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toast.ts';

const MESSAGES = messageDescriptorMap({
  copied: { id: 'chatContent.copiedImage', defaultMessage: 'The image is on your clipboard.' },
  copyFailed: { id: 'chatContent.copyFailed', defaultMessage: "Couldn't copy this image" },
  copyFailedDescription: {
    id: 'chatContent.copyFailedDescription',
    defaultMessage: 'Try saving or sharing it instead.',
  },
  loadFailed: { id: 'chatContent.loadFailedTitle', defaultMessage: "Couldn't load this image" },
  loadFailedDescription: { id: 'chatContent.loadFailedDescription', defaultMessage: 'Please try again.' },
});

/** Tells how it went. */
export async function copyContentImage(getSrc: () => Promise<string | undefined>): Promise<void> {
  const src = await getSrc().catch(() => undefined);
  if (src === undefined) {
    toast({
      variant: 'destructive',
      title: translate(MESSAGES.loadFailed),
      description: translate(MESSAGES.loadFailedDescription),
    });
    return;
  }
  try {
    await copyImage(src);
    toast({ title: translate(COMMON_MESSAGES.copied), description: translate(MESSAGES.copied) });
  } catch {
    toast({
      variant: 'destructive',
      title: translate(MESSAGES.copyFailed),
      description: translate(MESSAGES.copyFailedDescription),
    });
  }
}
