import { readIsoBox } from '../boxes/iso-boxes.ts';
import { isIsoVideo, stripIsoVideo } from './strip-iso-video.ts';
import { isMatroska, stripMatroska } from './strip-matroska.ts';
import { readRange } from './patch-file.ts';

/**
 * Removes location, date and camera data from an MP4, MOV, WebM or Matroska file. Resolves to the file itself if there
 * was nothing to remove, or if it is a text that the system takes for a video. Undefined if the data can't be removed
 * reliably, as in all other formats. Only the video's index is held in memory.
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
/** Tabs, line breaks and page breaks. */
const TEXT_CONTROLS: ReadonlySet<number> = new Set([9, 10, 12, 13]);
const ISO_TYPES = /^video\/(?:mp4|quicktime|x-m4v|3gpp2?)$/i;

/** Some apps write a box of their own before the usual ones. */
const beginsWithBox = (head: Uint8Array, fileSize: number): boolean =>
  /^[ -~]{4}$/.test(readIsoBox(head, 0, fileSize)?.type ?? '');

/** TypeScript files have the same extension as camcorder videos. */
async function isText(file: File): Promise<boolean> {
  const head = await readRange(file, 0, TEXT_HEAD_BYTES);
  return !head.some((byte) => byte < 0x20 && !TEXT_CONTROLS.has(byte));
}
