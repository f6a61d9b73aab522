import { expect, test } from 'vitest';
import type { FileToken } from '#src/chat/render/text/types.ts';
import { fileKindOf } from './file-kind.ts';

const film = (url: string, mime?: string): FileToken => ({ type: 'media-embed', url, ...(mime && { mime }) });

test.each([
  ['a video', film('https://a.example/b.mp4', 'video/mp4'), 'video'],
  ['a video in a format that browsers don’t play', film('https://a.example/b', 'video/x-msvideo'), 'old film'],
  ['such a video by its file extension', film('https://a.example/b.WMV'), 'old film'],
  ['a video with a very long file name', film(`https://a.example/${'a.rm'.repeat(250_000)}x`, 'video/mp4'), 'video'],
  ['a GIF converted to MP4', film('https://a.example/cat.gif.mp4?x', 'video/mp4'), 'gif'],
  ['a video on a GIF host', film('https://media.gifs-1.media-hosts.example/b.mp4', 'video/mp4'), 'gif'],
  ['a video on a host with a similar name', film('https://not-gifs-1.media-hosts.example/b.mp4', 'video/mp4'), 'video'],
  ['an audio file', film('https://a.example/b', 'audio/ogg'), 'audio'],
  ['a mini-app', film('https://a.example/b.xdc', 'application/vnd.webxdc+zip'), 'app'],
  ['any other file', { type: 'file-embed', url: 'https://a.example/b.avi' } as const, 'file'],
])('fileKindOf recognises %s', (_, token, kind) => expect(fileKindOf(token)).toBe(kind));
