import { BlobSource } from 'mediabunny';
import { expect, test } from 'vitest';
import { big, join, little, type Part, zeros } from '../metadata/media-files.fixture.ts';
import { readAudioTags } from './audio-tags.ts';

const block = (type: number, ...data: readonly Part[]) => join([type], big(join(...data).length, 3), ...data);
const counted = (text: string) => join(little(text.length), text);
const picture = (kind: number, mime: string, data: string) =>
  block(6, big(kind), big(mime.length), mime, zeros(20), big(data.length), data);

/** A FLAC file without any sound. */
function flac(tags: readonly string[], ...pictures: readonly Part[]) {
  const comments = [counted('maker'), little(tags.length), ...tags.map(counted)];
  const info = [big(4_096, 2), big(4_096, 2), zeros(6), [0x0a, 0xc4, 0x42, 0xf0], zeros(20)];
  return new Blob([join('fLaC', block(0, ...info), block(4, ...comments), ...pictures, block(0x81, zeros(4)))]);
}

test('readWorkerAudioTags returns the cleaned tags and the front cover', async () => {
  const tags = ['TITLE= A \n\x07 song', 'ALBUMARTIST=Band', `ALBUM=${'x'.repeat(300)}`, 'DATE=1999-05-01'];
  const { cover, ...texts } = await readAudioTags(
    new BlobSource(flac(tags, picture(4, 'image/png', 'BACK'), picture(3, 'image/png', 'FRONT'))),
  );
  expect(texts).toEqual({ title: 'A song', artist: 'Band', album: 'x'.repeat(200), year: '1999' });
  expect([cover?.type, await cover?.text()]).toEqual(['image/png', 'FRONT']);
});

test('readWorkerAudioTags returns no tags for a file without audio', async () => {
  expect(await readAudioTags(new BlobSource(new Blob(['text'])))).toEqual({});
});
