import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { SecretKeySaveResult } from '#src/accounts/login/key-backup.ts';
import { isAndroid, isNativePlatform } from '#src/core/config/platform.ts';
import { writePhoneFile } from '#src/core/native/phone-files.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { saveBytesToDevice } from '#src/media/device/save-to-device.ts';
import { credentialPlugin } from './credential-plugin.ts';

const MESSAGES = messageDescriptorMap({
  textFile: { id: 'credentialManager.textFile', defaultMessage: 'Text file' },
  downloads: { id: 'credentialManager.downloadsLocation', defaultMessage: 'your downloads ({filename})' },
  ios: { id: 'credentialManager.iosLocation', defaultMessage: 'the OSTREL folder in Files ({filename})' },
});
const FILE_NAME = 'ostrel-secret-key.txt';

/** Missing in some browsers and in TypeScript's library. */
type FilePicker = (options: {
  readonly suggestedName: string;
  readonly types: readonly { readonly description: string; readonly accept: Readonly<Record<string, string[]>> }[];
}) => Promise<FileSystemFileHandle>;

/** Saves a secret key in a text file, at a place that the user chooses or else in the downloads. Never rejects. */
export async function saveKeyFile(nsec: string): Promise<SecretKeySaveResult> {
  try {
    const location = isNativePlatform() ? await saveOnPhone(nsec) : await saveInBrowser(nsec);
    return location === undefined ? { status: 'cancelled' } : { status: 'saved', location };
  } catch {
    return { status: 'failed' };
  }
}

async function saveOnPhone(nsec: string): Promise<string> {
  if (isAndroid()) return (await credentialPlugin.saveToFile({ filename: FILE_NAME, content: nsec })).location;
  await writePhoneFile('DOCUMENTS', FILE_NAME, utf8ToBytes(nsec));
  return translate(MESSAGES.ios, { filename: FILE_NAME });
}

/** Undefined if the user has closed the file picker. */
async function saveInBrowser(nsec: string): Promise<string | undefined> {
  const { showSaveFilePicker } = globalThis as { readonly showSaveFilePicker?: FilePicker };
  try {
    if (showSaveFilePicker) {
      const types = [{ description: translate(MESSAGES.textFile), accept: { 'text/plain': ['.txt'] } }];
      const file = await showSaveFilePicker({ suggestedName: FILE_NAME, types });
      const writer = await file.createWritable();
      await writer.write(nsec);
      await writer.close();
      return file.name;
    }
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return undefined;
  }
  await saveBytesToDevice(FILE_NAME, utf8ToBytes(nsec) as Uint8Array<ArrayBuffer>, 'text/plain');
  return translate(MESSAGES.downloads, { filename: FILE_NAME });
}
