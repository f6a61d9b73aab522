// What another Android app shares with this one. The shell keeps it until the page takes it.
import { isAndroid } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { SHARE_TARGET_PLUGIN } from './launcher-shortcuts.ts';
import { nativePlugin, onNativeEvent } from './native-plugin.ts';
import { webViewUrl } from './phone-files.ts';

interface PhoneFile {
  readonly path: string;
  readonly name: string;
  /** Empty when the phone doesn't know it. */
  readonly type: string;
}

interface PeekedShare {
  readonly pending: boolean;
  /** The launcher shortcut that the person has chosen in the share sheet. */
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

/** Whether something waits, and for which shortcut. Fails when the shell does. */
export const peekReceivedShare = (): Promise<PeekedShare> => shareTarget.peekShare();

/** Takes what waits; the shell then forgets it. Fails when the shell does. */
export async function takeReceivedShare(): Promise<ReceivedShare | undefined> {
  const { files = [], pending, shortcutId, subject = '', text = '' } = await shareTarget.checkShare();
  if (!pending) return undefined;
  const loaded = await Promise.all(files.map((file) => loadPhoneFile(file).catch(() => undefined)));
  // The others arrive all the same.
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
