import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { uploadToBlossom } from '#src/media/upload/upload-to-blossom.ts';

const FOLDER = 'src/onboarding/signup/avatars';

/** New accounts can choose one of these avatars, which the site loads from its media server. */
export async function uploadAvatars(mediaServer: string, secretKey: Uint8Array): Promise<void> {
  const signer = new SecretKeySigner(secretKey);
  for (const name of await readdir(FOLDER)) {
    const file = new File([await readFile(join(FOLDER, name))], name, { type: 'image/png' });
    await uploadToBlossom(file, [mediaServer], signer, { mustStayAsItIs: true });
  }
}
