import { expect, test } from 'vitest';
import type { FileToken } from '#src/chat/render/text/types.ts';
import { fileKindOf } from './file-kind.ts';

const film = (url: string, mime?: string): FileToken => ({ type: 'media-embed', url, ...(mime && { mime }) });

test.each([
  ['a film', film('https://a.example/b.mp4', 'video/mp4'), 'video'],
  ['a film that no browser plays', film('https://a.example/b', 'video/x-msvideo'), 'old film'],
  ['one that only its name tells', film('https://a.example/b.WMV'), 'old film'],
  ['one with a name without end', film(`https://a.example/${'a.rm'.repeat(250_000)}x`, 'video/mp4'), 'video'],
  ['a moving picture', film('https://a.example/cat.gif.mp4?x', 'video/mp4'), 'gif'],
  ['a film of such a service', film('https://media.gifs-1.media-hosts.example/b.mp4', 'video/mp4'), 'gif'],
  ['a film of one that borrows its name', film('https://not-gifs-1.media-hosts.example/b.mp4', 'video/mp4'), 'video'],
  ['a sound', film('https://a.example/b', 'audio/ogg'), 'audio'],
  ['a mini-app', film('https://a.example/b.xdc', 'application/vnd.webxdc+zip'), 'app'],
  ['another file', { type: 'file-embed', url: 'https://a.example/b.avi' } as const, 'file'],
])('%s is shown as what it is', (_, token, kind) => expect(fileKindOf(token)).toBe(kind));
