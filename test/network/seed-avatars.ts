// Uploads the avatars that a new account can choose from.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { MediaServer } from './media-server.ts';

const FOLDER = 'src/onboarding/signup/avatars';

export async function seedAvatars(media: MediaServer): Promise<void> {
  for (const name of await readdir(FOLDER)) media.put(await readFile(join(FOLDER, name)), 'image/png', 'everybody');
}
