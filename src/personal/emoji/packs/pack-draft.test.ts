import { expect, test } from 'vitest';
import { buildCustomEmojis } from '../build-custom-emojis.ts';
import {
  buildEmojiPack,
  draftOfPack,
  findShortcodeFaults,
  newPackIdentifier,
  sanitizeShortcode,
  shortcodeFromFileName,
} from './pack-draft.ts';

const url = 'https://media.example/a.png';
const pack = (identifier: string, ...emojis: string[][]) => ({
  id: identifier,
  kind: 30_030,
  pubkey: 'a'.repeat(64),
  created_at: 1,
  content: 'kept',
  tags: [['d', identifier], ['title', identifier], ['t', 'cats'], ...emojis.map((emoji) => ['emoji', ...emoji])],
});

test('shortcodes and pack identifiers are derived from typed text and file names', () => {
  expect(sanitizeShortcode('Hello World!')).toBe('hello_world_');
  expect(shortcodeFromFileName('Party Parrot.GIF')).toBe('party_parrot');
  expect(shortcodeFromFileName('smile.final.png')).toBe('smile_final');
  expect(newPackIdentifier('!?')).toMatch(/^pack-[0-9a-z]{4}$/);
});

test('findShortcodeFaults reports missing and duplicate shortcodes, but ignores unfinished uploads', () => {
  const rows = [
    { id: '1', shortcode: '_wave', url },
    { id: '2', shortcode: 'wave_', url },
    { id: '3', shortcode: '__', url },
    { id: '4', shortcode: 'wave', url: '' },
  ];
  expect(findShortcodeFaults(rows)).toEqual({ missing: new Set(['3']), doubled: new Set(['1', '2']) });
});

test('buildEmojiPack keeps the content and tags written by other apps', () => {
  const latest = pack('cats', ['wave', url]);
  const draft = { ...draftOfPack(latest, () => '1'), name: ' Cats ', description: 'All of them' };
  expect(buildEmojiPack(draft, 'cats', latest)).toEqual({
    kind: 30_030,
    content: 'kept',
    tags: [
      ['d', 'cats'],
      ['title', 'Cats'],
      ['name', 'Cats'],
      ['about', 'All of them'],
      ['t', 'cats'],
      ['emoji', 'wave', url],
    ],
  });
});

test('buildEmojiPack keeps emoji that another device has added meanwhile', () => {
  const shown = pack('cats', ['wave', url], ['nap', `${url}?nap`]);
  const draft = draftOfPack(shown, () => '1');
  const latest = pack('cats', ['wave', url], ['nap', `${url}?nap`], ['hop', `${url}?hop`], ['nap_2', `${url}?2`]);
  const rows = [{ id: '1', shortcode: 'nap_2', url: `${url}?own` }, ...draft.rows.slice(1)];
  const { tags } = buildEmojiPack({ ...draft, rows }, 'cats', latest, shown);
  expect(tags.flatMap(([name, shortcode]) => (name === 'emoji' ? [shortcode] : []))).toEqual(['nap_2', 'nap', 'hop']);
});

test('buildCustomEmojis adds the pack name to a shortcode that two images share', () => {
  const other = 'https://media.example/b.png';
  const own = { tags: [['emoji', 'wave', url]] };
  const codes = (list: { tags: string[][] }, ...packs: ReturnType<typeof pack>[]) =>
    buildCustomEmojis(list, packs).map((emoji) => emoji.shortcode);
  expect(codes(own, pack('my cats', ['wave', other]))).toEqual(['wave', 'my-cats-wave']);
  expect(codes({ tags: [] }, pack('cats', ['wave', url]), pack('dogs', ['wave', other]))).toEqual([
    'cats-wave',
    'dogs-wave',
  ]);
  expect(codes({ tags: [] }, pack('cats', ['wave', url]), pack('dogs', ['wave', url]))).toEqual(['wave']);
});
