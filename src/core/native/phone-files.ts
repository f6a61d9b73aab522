// Files written through the phone shell, whose plugins only accept Base64.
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

/**
 * Documents are permanent and visible to the user; the cache is for files passed to another app. Returns the file's
 * URI.
 */
export async function writePhoneFile(
  directory: 'DOCUMENTS' | 'CACHE',
  path: string,
  bytes: Uint8Array,
): Promise<string> {
  const { uri } = await fileSystem.writeFile({ path, data: bytesToBase64(bytes), directory, recursive: true });
  return uri;
}

/** The URL from which the page can load a file of the phone. */
export function webViewUrl(path: string): string {
  const shell = (globalThis as { Capacitor?: { convertFileSrc?(path: string): string } }).Capacitor;
  return shell?.convertFileSrc?.(path) ?? path;
}
