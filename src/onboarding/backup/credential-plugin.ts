import { nativePlugin } from '#src/core/native/native-plugin.ts';

/** Android's keyring, and files in a place where users find them. */
export const credentialPlugin = nativePlugin<{
  saveCredential(options: {
    id: string;
    password: string;
  }): Promise<{ readonly saved?: boolean; readonly cancelled?: boolean; readonly reason?: string }>;
  saveToFile(options: { filename: string; content: string }): Promise<{ readonly location: string }>;
}>('SarvikCredential');
