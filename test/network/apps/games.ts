// The local network's mini-apps, packed from their sources in this folder.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import type { MediaServer } from '../media-server.ts';

/** An entry of the app's setting `GAMES`. */
interface Game {
  readonly id: string;
  readonly name: string;
  readonly url: string;
  readonly icon: null;
}

const GAMES = { list: 'Shared list', log: 'Logbook', game: 'Four in a row' };

export async function packApp(name: 'game' | 'hostile' | 'list' | 'log'): Promise<Uint8Array> {
  const folder = join('test/network/apps', name);
  const files = await readdir(folder);
  const contents = await Promise.all(files.map((file) => readFile(join(folder, file))));
  return zipSync(Object.fromEntries(files.map((file, at) => [file, new Uint8Array(contents[at]!)])));
}

/** Uploads them, and returns their URLs. */
export const publishGames = (media: MediaServer): Promise<Game[]> =>
  Promise.all(
    Object.entries(GAMES).map(async ([id, name]) => {
      const url = media.put(await packApp(id as keyof typeof GAMES), WEBXDC_MIME, 'the network');
      return { id, name, url, icon: null };
    }),
  );
