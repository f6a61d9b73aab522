// Content that another Android app has shared with this one. The shell keeps it until the page takes it.
import { isAndroid } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { SHARE_TARGET_PLUGIN } from './launcher-shortcuts.ts';
import { nativePlugin, onNativeEvent } from './native-plugin.ts';
import { webViewUrl } from './phone-files.ts';

interface PhoneFile {
  readonly path: string;
  readonly name: string;
  /** Empty when the phone doesn't know the type. */
  readonly type: string;
}

interface PeekedShare {
  readonly pending: boolean;
  /** The launcher shortcut that the user chose in the share sheet. */
  readonly shortcutId?: string;
}

interface PhoneShare extends PeekedShare {
  readonly subject?: string;
  readonly text?: string;
  readonly files?: readonly PhoneFile[];
}

export interface ReceivedShare {
  readonly subject: string;
  readonly text: string;
  readonly files: readonly File[];
  readonly shortcutId: string | undefined;
}

const shareTarget = nativePlugin<{
  peekShare(): Promise<PeekedShare>;
  checkShare(): Promise<PhoneShare>;
}>(SHARE_TARGET_PLUGIN);

/** Whether something was shared, and to which shortcut. Rejects when the shell does. */
export const peekReceivedShare = (): Promise<PeekedShare> => shareTarget.peekShare();

/** Returns the shared content once; the shell then deletes it. Rejects when the shell does. */
export async function takeReceivedShare(): Promise<ReceivedShare | undefined> {
  const { files = [], pending, shortcutId, subject = '', text = '' } = await shareTarget.checkShare();
  if (!pending) return undefined;
  const loaded = await Promise.all(files.map((file) => loadPhoneFile(file).catch(() => undefined)));
  // Files that can't be read are left out.
  return { subject, text, shortcutId, files: loaded.filter((file) => file !== undefined) };
}

export const onShareReceived = (listener: () => void): Release =>
  isAndroid() ? onNativeEvent(SHARE_TARGET_PLUGIN, 'shareReceived', listener) : () => {};

async function loadPhoneFile({ name, path, type }: PhoneFile): Promise<File | undefined> {
  const response = await fetch(webViewUrl(path));
  if (!response.ok) return undefined;
  const content = await response.blob();
  return new File([content], name, { type: type || content.type });
}
