import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { SecretKeySaveResult } from '#src/accounts/login/key-backup.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { saveBytesToDevice } from '#src/media/device/save-to-device.ts';

const MESSAGES = messageDescriptorMap({
  textFile: { id: 'credentialManager.textFile', defaultMessage: 'Text file' },
  downloads: { id: 'credentialManager.downloadsLocation', defaultMessage: 'your downloads ({filename})' },
});
const FILE_NAME = 'ostrel-secret-key.txt';

/** Not in every browser, and not in TypeScript's library. */
type FilePicker = (options: {
  readonly suggestedName: string;
  readonly types: readonly { readonly description: string; readonly accept: Readonly<Record<string, string[]>> }[];
}) => Promise<FileSystemFileHandle>;

/** Puts a secret key into a text file: where the person chooses, else where downloads go. It never fails. */
export async function saveKeyFile(nsec: string): Promise<SecretKeySaveResult> {
  const { showSaveFilePicker } = globalThis as { readonly showSaveFilePicker?: FilePicker };
  try {
    if (showSaveFilePicker) {
      const types = [{ description: translate(MESSAGES.textFile), accept: { 'text/plain': ['.txt'] } }];
      const file = await showSaveFilePicker({ suggestedName: FILE_NAME, types });
      const writer = await file.createWritable();
      await writer.write(nsec);
      await writer.close();
      return { status: 'saved', location: file.name };
    }
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return { status: 'cancelled' };
  }
  try {
    const location = await saveBytesToDevice(FILE_NAME, utf8ToBytes(nsec) as Uint8Array<ArrayBuffer>, 'text/plain');
    return { status: 'saved', location: location ?? translate(MESSAGES.downloads, { filename: FILE_NAME }) };
  } catch {
    return { status: 'failed' };
  }
}
