import { ALL_FORMATS, type AttachedImage, Input, type MetadataTags, type Source } from 'mediabunny';

/** Metadata that a worker reads from a music file. */
export interface WorkerAudioTags {
  readonly title?: string;
  readonly artist?: string;
  readonly album?: string;
  /** Four digits. */
  readonly year?: string;
  readonly cover?: Blob;
}

const MAX_TAG_LENGTH = 200;

/** For workers only, because it needs a large library. Empty if the file can't be read. */
export async function readAudioTags(source: Source): Promise<WorkerAudioTags> {
  const input = new Input({ source, formats: ALL_FORMATS });
  try {
    return pickTags(await input.getMetadataTags());
  } catch {
    return {}; // The player shows the file's name.
  } finally {
    input.dispose();
  }
}

function pickTags({ title, artist, albumArtist, album, date, images = [] }: MetadataTags): WorkerAudioTags {
  const year = date && !Number.isNaN(date.getTime()) ? String(date.getUTCFullYear()) : '';
  const pictures = images.filter(({ mimeType }) => mimeType.startsWith('image/'));
  const cover = pictures.find(({ kind }) => kind === 'coverFront') ?? pictures[0];
  return {
    title: cleanTagText(title),
    artist: cleanTagText(artist) ?? cleanTagText(albumArtist),
    album: cleanTagText(album),
    year: /^\d{4}$/.test(year) ? year : undefined,
    cover: cover && pictureBlob(cover),
  };
}

const pictureBlob = ({ data, mimeType }: AttachedImage): Blob => new Blob([Uint8Array.from(data)], { type: mimeType });

/** A single line of text, or undefined if there is none. */
const cleanTagText = (text: string | undefined): string | undefined =>
  text
    // oxlint-disable-next-line no-control-regex
    ?.replace(/[\s\0-\x1f\x7f]+/g, ' ')
    .trim()
    .slice(0, MAX_TAG_LENGTH) || undefined;
