import '#src/styles/styles.css';
import '@fontsource-variable/ibm-plex-sans/wght.css';
import '@fontsource/ibm-plex-mono/400.css';
import '@fontsource/ibm-plex-mono/600.css';
import { test } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { MemoryRouter } from 'react-router';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { ADA, INES, JONAH, messageBy, renderMessages } from '../../timeline/message/message.fixture.tsx';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { ChatContent } from './chat-content.tsx';

const picture = (hue: number, w = 400, h = 236) =>
  new Blob(
    [
      `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 400 236"><defs><filter id="c" x="0" y="0" width="100%" height="100%"><feTurbulence type="fractalNoise" baseFrequency=".007 .013" numOctaves="6" seed="${hue}"/><feColorMatrix values="0 0 0 0 .93  0 0 0 0 .94  0 0 0 0 .95  2.9 1.2 0 0 -1.75"/></filter></defs><path fill="hsl(${hue} 30% 12%)" d="M0 0h400v236H0z"/><path d="M0 0h400v236H0z" filter="url(#c)"/></svg>`,
    ],
    { type: 'image/svg+xml' },
  );
const P = 'https://pictures.example/';
for (const [n, hue] of [
  ['a', 11],
  ['b', 60],
  ['c', 120],
  ['d', 200],
  ['e', 300],
] as const)
  rememberAttachmentBlob(`${P}${n}.svg`, undefined, picture(hue));
rememberAttachmentBlob(
  `${P}wave.png`,
  undefined,
  new Blob(
    [
      '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><circle cx="16" cy="16" r="15" fill="#f1a208"/><circle cx="11" cy="13" r="2"/><circle cx="21" cy="13" r="2"/><path d="M9 19q7 8 14 0" fill="none" stroke="#000" stroke-width="2"/></svg>',
    ],
    { type: 'image/svg+xml' },
  ),
);

const npub = safeNpubEncode(ADA);
const imeta = (n: string, ...more: string[]) => [
  'imeta',
  `url ${P}${n}.svg`,
  'm image/svg+xml',
  'dim 400x236',
  ...more,
];
const messages = [
  messageBy(
    JONAH,
    `nostr:${npub} could you bring **the long cable**, the *short* one, the ~~broken~~ one and __this__? Ours only reaches ||the stairs, see https://ostrel.example/stairs||. @everyone, see #antennas and https://ostrel.example/passes?week=20 or [the wiki](https://wiki.example/antennas). :wave: \`correlate(line)\` and $a^2 + b^2 = c^2$ in a line.`,
    { tags: [['emoji', 'wave', `${P}wave.png`]] },
  ),
  messageBy(JONAH, '🛰️🌊'),
  messageBy(JONAH, ':wave:', { tags: [['emoji', 'wave', `${P}wave.png`]] }),
  messageBy(JONAH, `Me, and it earned its keep:\n${P}a.svg`, { tags: [imeta('a')] }),
  messageBy(JONAH, ['a', 'b', 'c', 'd', 'e'].map((n) => `${P}${n}.svg`).join('\n'), {
    tags: [imeta('a'), imeta('b'), imeta('c'), imeta('d'), imeta('e')],
  }),
  messageBy(JONAH, `${P}b.svg`, { tags: [imeta('b', 'content-warning nudity')] }),
  messageBy(
    JONAH,
    'If yours comes out slanted, this is all it takes to straighten it:\n```python\ndef straighten(lines, pulse):\n    # every line begins with the same seven pulses\n    for line in lines:\n        start = correlate(line, pulse).argmax()\n        yield line[start:start + 2080]\n```',
  ),
  messageBy(JONAH, '```\nno language here\n```'),
  messageBy(
    JONAH,
    '# One\n## Two\n### Three\n-# small print\n> quoted **words**\n> > and deeper\n- first\n- second\n  - nested\n1. one\n2. two\n\n| Pass | Height |\n| --- | ---: |\n| 21:40 | 68° |\n| 23:15 | 12° |\n---\n$$\\int_0^1 x^2\\,dx = \\frac{1}{3}$$',
  ),
  messageBy(
    JONAH,
    'lnbc2500u1pvjluezpp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdq5xysxxatsyp3k7enxv4jsxqzpuaztrnwngzn3kdzw5hydlzf03qdgm2hdq27cqv3agm2awhz5se903vruatfhq77w3ls4evs3ch9zw97j25emudupq63nyw24cg27h2rspfj9srp',
  ),
  messageBy(
    JONAH,
    'cashuAeyJ0b2tlbiI6W3sibWludCI6Imh0dHBzOi8vODMzMy5zcGFjZTozMzM4IiwicHJvb2ZzIjpbeyJhbW91bnQiOjIsImlkIjoiMDA5YTFmMjkzMjUzZTQxZSIsInNlY3JldCI6IjQwNzkxNWJjMjEyYmU2MWE3N2UzZTZkMmFlYjRjNzI3OTgwYmRhNTFjZDA2YTZhZmMyOWUyODYxNzY4YTc4MzciLCJDIjoiMDJiYzkwOTc5OTdkODFhZmIyY2M3MzQ2YjVlNDM0NWE5MzQ2YmQyYTUwNmViNzk1ODU5OGE3MmYwY2Y4NTE2M2VhIn0seyJhbW91bnQiOjgsImlkIjoiMDA5YTFmMjkzMjUzZTQxZSIsInNlY3JldCI6ImZlMTUxMDkzMTRlNjFkNzc1NmIwZjhlZTBmMjNhNjI0YWNhYTNmNGUwNDJmNjE0MzNjNzI4YzcwNTdiOTMxYmUiLCJDIjoiMDI5ZThlNTA1MGI4OTBhN2Q2YzA5NjhkYjE2YmMxZDVkNWZhMDQwZWExZGUyODRmNmVjNjlkNjEyOTlmNjcxMDU5In1dfV0sInVuaXQiOiJzYXQiLCJtZW1vIjoiVGhhbmsgeW91LiJ9',
  ),
  messageBy(INES, `${P}c.svg\n${P}d.svg`, { tags: [imeta('c'), imeta('d')] }),
  messageBy(
    JONAH,
    `A long story. ${'The pass over the coast was clear tonight and we caught nearly all of it. '.repeat(14)}`,
  ),
];
const hold = { media: (pubkey: string) => pubkey === INES, host: () => false, mode: 'trusted' as const };


test('emoji', async () => {
  document.documentElement.classList.add('dark');
  const c = new OffscreenCanvas(128, 128); const x = c.getContext('2d')!; x.fillStyle = '#f1a208'; x.beginPath(); x.arc(64, 64, 62, 0, 7); x.fill(); x.fillStyle = '#000'; x.fillRect(38, 40, 12, 16); x.fillRect(78, 40, 12, 16); x.fillRect(38, 80, 52, 8);
  const png = await c.convertToBlob();
  globalThis.fetch = async () => new Response(png);
  await page.viewport(700, 700);
  const tags = [['emoji', 'wave', `${P}wave.png`]];
  await renderMessages(<MemoryRouter><div className="p-4 text-base">
    {[messageBy(JONAH, 'hello :wave: there, **:wave:** 😀 and on\nthe next line', { tags }), messageBy(JONAH, ':wave: 😀', { tags }), messageBy(JONAH, ':wave:', { tags }), messages.at(-1)!].map((m) => <ChatContent key={m.id} event={m} />)}
  </div></MemoryRouter>);
  await new Promise((r) => setTimeout(r, 1200));
  await page.screenshot({ path: `/work/main/.local/content-shots/emoji.png` });
});
