// Files of the phone shell. Its plugins take bytes only as Base64.
import { bytesToBase64 } from '../base64.ts';
import { nativePlugin } from './native-plugin.ts';

const fileSystem = nativePlugin<{
  writeFile(options: {
    path: string;
    data: string;
    directory: 'DOCUMENTS' | 'CACHE';
    recursive: boolean;
  }): Promise<{ uri: string }>;
}>('Filesystem');

/** Documents stay and are shown to the person; the cache is for what another app is to get. Returns the file's address. */
export async function writePhoneFile(
  directory: 'DOCUMENTS' | 'CACHE',
  path: string,
  bytes: Uint8Array,
): Promise<string> {
  const { uri } = await fileSystem.writeFile({ path, data: bytesToBase64(bytes), directory, recursive: true });
  return uri;
}

/** The address under which the page can load a file of the phone. */
export function webViewUrl(path: string): string {
  const shell = (globalThis as { Capacitor?: { convertFileSrc?(path: string): string } }).Capacitor;
  return shell?.convertFileSrc?.(path) ?? path;
}
