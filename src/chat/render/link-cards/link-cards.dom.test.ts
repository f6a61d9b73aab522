import { afterEach, expect, test, vi } from 'vitest';
import { parseGitHubUrl } from './github-page.ts';
import { fetchRichEmbed } from './use-rich-embed.ts';
import { parseWikipediaUrl } from './wikipedia-page.ts';

afterEach(() => vi.unstubAllGlobals());

/** Responds by parts of the URL; everything else returns 404. */
function answerWith(answers: Readonly<Record<string, unknown>>) {
  vi.stubGlobal('fetch', async (url: string) => {
    const found = Object.entries(answers).find(([part]) => url.includes(part));
    return found ? Response.json(found[1]) : new Response('', { status: 404 });
  });
}

const read = (url: string) => fetchRichEmbed(url, new AbortController().signal);

const preview = { type: 'link', title: 'A page', thumbnail_url: 'https://p.example/a.png', thumbnail_width: 10 };
const post = (labels: object[]) => ({
  thread: {
    post: {
      author: { handle: 'ada.example', labels },
      record: { text: ' Hello ' },
      embed: { $type: 'app.bsky.embed.images#view', images: [{ thumb: 'https://b.example/t.png' }] },
      likeCount: 1200,
    },
  },
});
const issue = {
  number: 7,
  title: 'It leaks',
  state: 'open',
  draft: true,
  body: '<!-- a form -->Much water<!-- more -->',
  user: null,
  pull_request: { merged_at: null },
};

test.each([
  [
    'a page, with its host and without characters that reverse text',
    'https://www.a.example/',
    { preview: { ...preview, provider_name: '\u202ELERTSO', html: '<blockquote><p>&#x202E;gpj.exe</p></blockquote>' } },
    {
      host: 'a.example',
      provider: 'LERTSO',
      title: 'A page',
      description: 'gpj.exe',
      images: [{ thumb: preview.thumbnail_url }],
    },
  ],
  [
    'a post marked as mature, without its picture',
    'https://a.example/',
    {
      preview: {
        ...preview,
        provider_name: 'Reddit',
        title: '[Mature Content] From the roofs community on Reddit: Up',
      },
    },
    { author: { name: 'r/roofs' }, title: 'Up', images: [] },
  ],
  [
    'a post',
    'https://bsky.app/profile/ada.example/post/3k',
    { getPostThread: post([]) },
    {
      description: 'Hello',
      fields: [{ name: 'Likes', value: '1,200' }],
      images: [{ thumb: 'https://b.example/t.png' }],
    },
  ],
  [
    'a post that its author marked as adult, without its pictures',
    'https://bsky.app/profile/ada.example/post/3k',
    { getPostThread: post([{ val: 'porn' }]) },
    { description: 'Hello', images: [] },
  ],
  [
    'a pull request, with the picture of its page',
    'https://github.com/a/b.git/pull/7/files',
    { 'repos/a/b/issues/7': issue, preview },
    { title: 'Pull request #7: It leaks', description: 'Much water', images: [{ thumb: preview.thumbnail_url }] },
  ],
  [
    'the page of a deleted item, by its preview',
    'https://news.ycombinator.com/item?id=1',
    { 'item/1.json': { type: 'story', deleted: true }, preview },
    { title: 'A page' },
  ],
])('fetchRichEmbed reads %s', async (_, url, answers, embed) => {
  answerWith(answers);
  expect(await read(url)).toMatchObject(embed);
});

test.each(['https://notes.example/page', 'https://www.youtube.com/watch?v=1', 'https://github.com/a/b'])(
  'fetchRichEmbed does not send the fragment of a link to %s',
  async (page) => {
    const ask = vi.fn<(url: string) => Promise<Response>>(async () => new Response('', { status: 404 }));
    vi.stubGlobal('fetch', ask);
    await read(`${page}#SECRET`);
    const asked = ask.mock.calls.map(([url]) => url);
    expect(asked).toContainEqual(expect.stringContaining(encodeURIComponent(page)));
    expect(asked.filter((url) => url.includes('SECRET'))).toEqual([]);
  },
);

test('fetchRichEmbed returns null for a response with an invalid field', async () => {
  answerWith({ preview: { ...preview, thumbnail_width: '10' } });
  expect(await read('https://a.example/')).toBeNull();
});

test('parseGitHubUrl and parseWikipediaUrl reject other pages of these sites', () => {
  expect(parseGitHubUrl(new URL('https://github.com/Explore/all'))).toBeUndefined();
  expect(parseWikipediaUrl(new URL('https://www.wikipedia.org/wiki/Roof'))).toBeUndefined();
  expect(parseWikipediaUrl(new URL('https://de.m.wikipedia.org/wiki/Dach'))).toEqual({ lang: 'de', title: 'Dach' });
});
