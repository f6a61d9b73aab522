import { copyText } from '#src/core/media/clipboard.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from './toast.ts';

const COPY_FAILED = messageDescriptor({ id: 'chatMessage.copyFailed', defaultMessage: 'Copy failed' });

/** Returns whether the text was copied. Reports a failure to the user. */
export async function copyOrToast(text: string): Promise<boolean> {
  try {
    await copyText(text);
    return true;
  } catch {
    toast({ title: translate(COPY_FAILED), variant: 'destructive' });
    return false;
  }
}
