import { readIsoBox } from '../boxes/iso-boxes.ts';
import { isIsoVideo, stripIsoVideo } from './strip-iso-video.ts';
import { isMatroska, stripMatroska } from './strip-matroska.ts';
import { readRange } from './patch-file.ts';

/**
 * An MP4, MOV, WebM or Matroska file with picture and sound and nothing that tells of place, time or camera: the file
 * itself when there was nothing to remove, and when it is a text that the system takes for a film. Nothing when it can't
 * be done for certain, as with films of all other kinds. Only the index of the film is held in memory.
 */
export async function stripVideoMetadata(file: File): Promise<File | undefined> {
  const head = await readRange(file, 0, 16);
  const isIso = isIsoVideo(head) || (ISO_TYPES.test(file.type) && beginsWithBox(head, file.size));
  const strip = isMatroska(head) ? stripMatroska : isIso ? stripIsoVideo : undefined;
  if (!strip) return (await isText(file)) ? file : undefined;
  try {
    return await strip(file);
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}

const TEXT_HEAD_BYTES = 4_096;
/** Tab and the ends of lines and pages. */
const TEXT_CONTROLS: ReadonlySet<number> = new Set([9, 10, 12, 13]);
const ISO_TYPES = /^video\/(?:mp4|quicktime|x-m4v|3gpp2?)$/i;

/** Some programs put a box of their own before those that every film has. */
const beginsWithBox = (head: Uint8Array, fileSize: number): boolean =>
  /^[ -~]{4}$/.test(readIsoBox(head, 0, fileSize)?.type ?? '');

/** Programs in TypeScript end like films of camcorders. */
async function isText(file: File): Promise<boolean> {
  const head = await readRange(file, 0, TEXT_HEAD_BYTES);
  return !head.some((byte) => byte < 0x20 && !TEXT_CONTROLS.has(byte));
}
