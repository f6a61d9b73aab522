import '#src/styles/styles.css';
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { encryptAttachmentFile, encryptAttachmentWith } from '#src/core/media/attachment-crypto.ts';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { DEFAULT_BLOSSOM_SERVERS } from '#src/core/media/media-servers.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { clearRevealedMedia } from '#src/media/hold/revealed-media.ts';
import { watchBack } from '#src/boot/watch-back.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ADA, INES, JONAH, LENA, messageBy, MIRA, renderMessages } from '../../timeline/message/message.fixture.tsx';
import { ChatContent } from './chat-content.tsx';

const SITE = 'https://pictures.example';
const PICTURE = await paintPicture(40, 20);
const pictures = ['a', 'b', 'c'].map((name) => `${SITE}/${name}.webp`);
for (const url of pictures) rememberAttachmentBlob(url, undefined, PICTURE);

const inRouter = (children: ReactNode) => <MemoryRouter>{children}</MemoryRouter>;
const show = (content: string, tags: string[][] = [], options = {}) =>
  renderMessages(inRouter(<ChatContent event={messageBy(JONAH, content, { tags })} />), options);

afterEach(clearRevealedMedia);

test('HTML and javascript: links in a message, its tags or a name run no script', async () => {
  const attack = '"><img src=x onerror="hacked=1"><script>hacked=1</script><a href="javascript:hacked=1">x</a>';
  const profiles = new Map([[MIRA, { name: attack, display_name: attack }]]);
  const content = [
    attack,
    `**${attack}** \`${attack}\` ||${attack}|| # ${attack}`,
    `[click](javascript:hacked=1) [click](https://ostrel.example/"onclick="hacked=1) <javascript:hacked=1>`,
    `nostr:${safeNpubEncode(MIRA)} :evil: javascript:hacked=1 data:text/html,${attack}`,
    `$\\href{javascript:hacked=1}{x}$ and $\\htmlData{onclick=hacked=1}{x}$`,
    `\`\`\`html"onclick="hacked=1\n${attack}\n\`\`\``,
    `${SITE}/a.webp`,
  ].join('\n\n');
  const { screen } = await show(
    content,
    [
      ['imeta', `url ${SITE}/a.webp`, `alt ${attack}`, 'dim 40x20', `blurhash ${attack}`],
      ['emoji', 'evil', 'javascript:hacked=1'],
    ],
    { profiles },
  );
  await screen.getByRole('button', { name: 'Read more' }).click();
  await vi.waitFor(() => expect(screen.container.querySelectorAll('img')).toHaveLength(1));
  const { container } = screen;
  expect(container.querySelectorAll('script, iframe, object, embed, form')).toHaveLength(0);
  const elements = [...container.querySelectorAll('*')];
  expect(elements.flatMap(({ attributes }) => [...attributes]).filter(({ name }) => name.startsWith('on'))).toEqual([]);
  for (const link of container.querySelectorAll('a')) {
    expect([link.protocol, link.target, link.rel]).toEqual(['https:', '_blank', 'noopener noreferrer']);
  }
  expect('hacked' in globalThis).toBe(false);
});

const ACRE = '\\frac{\\sqrt{a^2+b^2}}{\\sum_{i=1}^{n}x_i^{y_i}}'.repeat(5);

test.each([
  ['links', '[a](https://a.example/) '.repeat(2_500)],
  ['emphasis', '**a** _b_ ~~c~~ '.repeat(4_000)],
  ['points', '- a\n'.repeat(15_000)],
  ['cells', `|a|b|c|d|\n|-|-|-|-|\n${'|a|b|c|d|\n'.repeat(5_000)}`],
  ['quotes', '> a\n\nb\n\n'.repeat(5_000)],
  ['code', '`a` '.repeat(15_000)],
  ['formulas', `$${ACRE}$ `.repeat(32)],
  ['a mixture of all formats', `- *a* **b** \`c\` #d [e](https://a.example/) $x^2$ ||f||\n`.repeat(900)],
])('a long message of %s renders fewer than 5,000 elements, and still shows its end', async (_, content) => {
  const { screen } = await renderMessages(
    inRouter(<ChatContent event={messageBy(JONAH, `${content}\n\nthe end`)} disableNoteEmbeds />),
  );
  await expect.element(screen.getByText('the end')).toBeInTheDocument();
  await new Promise((resolve) => setTimeout(resolve, 300)); // Formulas are rendered by a worker.
  expect(screen.container.querySelectorAll('*').length).toBeLessThan(5_000);
});

test('only the first 32 of many small formulas are rendered', async () => {
  const { screen } = await show(`${'$x^2$ '.repeat(100)}`, []);
  await vi.waitFor(() => expect(screen.container.querySelectorAll('.katex')).toHaveLength(32), 5_000);
});

test.each([
  ['names another host', '[bank.example](https://evil.example/)', '[bank.example](https://evil.example/)'],
  ['contains look-alike letters', 'https://b\u0430nk.example/ now', 'https://xn--bnk-6cd.example/ now'],
  ['contains a right-to-left override', 'https://a.example/\u202Egpj.exe now', 'https://a.example/gpj.exe now'],
])('a link that %s shows its real address', async (_, content, shown) => {
  const { screen } = await show(content);
  expect(screen.container.textContent).toBe(shown);
});

test('a name with a right-to-left override does not reorder the text around it', async () => {
  const profiles = new Map([[MIRA, { name: 'Mira \u202Ednes' }]]);
  const { screen } = await show(`nostr:${safeNpubEncode(MIRA)} owes nostr:${safeNpubEncode(ADA)} much`, [], {
    profiles,
  });
  const place = (text: string) => {
    const range = document.createRange();
    const walker = document.createTreeWalker(screen.container, NodeFilter.SHOW_TEXT);
    while (!walker.currentNode.nodeValue?.includes(text)) if (!walker.nextNode()) throw new Error(`no ${text}`);
    range.selectNodeContents(walker.currentNode);
    return range.getBoundingClientRect().left;
  };
  const places = ['Mira', 'owes', 'Ada', 'much'].map(place);
  expect(places).toEqual(places.toSorted((a, b) => a - b));
});

test('a term that the author has defined opens its meaning, except in quotes', async () => {
  const definition = { term: 'yagi', forms: ['yagi mast'], meaning: 'An antenna like a fishbone', version: '1' };
  const { screen } = await show('Two **Yagi** and a yagi mast\n\n> yagi', [
    ['ostrel-definition', JSON.stringify(definition)],
  ]);
  await screen.getByRole('button', { name: 'yagi mast' }).click();
  await expect.element(screen.getByText('An antenna like a fishbone')).toBeVisible();
  expect([...screen.container.querySelectorAll('button')].map((word) => word.textContent)).toEqual([
    'Yagi',
    'yagi mast',
  ]);
});

test('a spoiler can be revealed by keyboard, and its link is reachable only afterwards', async () => {
  const { screen } = await show('It was ||the gardener, see https://ostrel.example/end||');
  const followed = vi.fn<(event: Event) => void>((event) => event.preventDefault());
  screen.container.addEventListener('click', followed);
  const cover = screen.getByRole('button', { name: 'Reveal spoiler' });
  await userEvent.tab();
  await expect.element(cover).toHaveFocus();
  await expect.element(screen.getByRole('link')).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  expect(followed).not.toHaveBeenCalled();
  await expect.element(cover).not.toBeInTheDocument();
  await userEvent.tab();
  await expect.element(screen.getByRole('link')).toHaveFocus();
});

test('pictures open in a viewer; arrow keys move between them, and Back or Escape closes it', async () => {
  const release = watchBack();
  const { screen } = await show(`look\n${pictures[0]}\nand\n${pictures.slice(1).join('\n')}`);
  const images = screen.getByRole('button', { name: 'Open image' });
  await images.nth(1).click();
  const viewer = screen.getByRole('dialog', { name: 'Pictures' });
  await expect.element(viewer).toHaveTextContent('2 / 3');
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await expect.element(viewer).toHaveTextContent('3 / 3');
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(viewer).toHaveTextContent('2 / 3');
  const address = location.href;
  await vi.waitFor(() => expect(history.state).toHaveProperty('sarvikBackGuard'));
  history.back();
  await expect.element(viewer).not.toBeInTheDocument();
  expect(location.href).toBe(address);

  await images.nth(0).click();
  await expect.element(viewer).toHaveTextContent('1 / 3');
  await userEvent.keyboard('{Escape}');
  await expect.element(viewer).not.toBeInTheDocument();
  await expect.element(images.nth(0)).toHaveFocus();
  release();
});

test('the viewer moves past a picture that a message contains twice', async () => {
  const { screen } = await show([pictures[0], pictures[0], pictures[1]].join('\n'));
  await screen.getByRole('button', { name: 'Open image' }).first().click();
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await expect.element(screen.getByRole('dialog', { name: 'Pictures' })).toHaveTextContent('3 / 3');
});

test('a picture reserves its space before it loads', async () => {
  const url = `${SITE}/never.png`;
  const { screen } = await show(url, [['imeta', `url ${url}`, 'dim 1000x500']]);
  const { width, height } = screen.getByRole('button', { name: 'Open image' }).element().getBoundingClientRect();
  expect([width, height]).toEqual([384, 192]);
});

test('a picture is not shown if no media server returns a file with the hash in its URL', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(PICTURE));
  const { screen } = await show(`${DEFAULT_BLOSSOM_SERVERS[0]}${'ab'.repeat(32)}.webp`);
  await expect.element(screen.getByText('Image unavailable')).toBeVisible();
  expect(screen.container.querySelectorAll('img')).toHaveLength(0);
  const hosts = fetched.mock.calls.map(([input]) => new URL(input as string).host);
  expect(hosts).toEqual(DEFAULT_BLOSSOM_SERVERS.map((server) => new URL(server).host));
  fetched.mockRestore();
});

test('a picture that its server blocks for web pages loads through the proxy on a retry', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async (input) => {
    if ((input as string).startsWith(SITE)) throw new TypeError('Failed to fetch');
    return new Response(PICTURE);
  });
  const { screen } = await show(`${SITE}/closed.webp`);
  await screen.getByRole('button', { name: 'Retry loading image' }).click();
  await expect.poll(() => screen.container.querySelector('img')?.naturalWidth).toBe(40);
  fetched.mockRestore();
});

test('a missing picture keeps its square in a gallery', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  const { screen } = await show(`${SITE}/gone.webp\n${SITE}/lost.webp`);
  const gone = screen.getByRole('button', { name: 'Retry loading image' }).first();
  await expect.element(gone).toBeVisible();
  const { height, width } = gone.element().getBoundingClientRect();
  expect(height).toBe(width);
  fetched.mockRestore();
});

test('a picture of 9,000 × 6,000 pixels is rendered only after the reader confirms', async () => {
  const url = `${SITE}/huge.webp`;
  rememberAttachmentBlob(url, undefined, await paintPicture(9_000, 6_000));
  const { screen } = await show(url);
  await expect.element(screen.getByText('Image is large (9000 × 6000)')).toBeVisible();
  expect(screen.container.querySelectorAll('img')).toHaveLength(0);
  await screen.getByRole('button', { name: 'Show anyway' }).click();
  await expect.poll(() => screen.container.querySelector('img')?.naturalWidth).toBe(9_000);
});

test('media of new members and unknown hosts loads only after the reader asks for it', async () => {
  const unknown = 'https://unknown.example/d.webp';
  const hold = {
    media: (pubkey: string) => pubkey === INES,
    host: (_: string, url: string) => url.startsWith('https://unknown.example/'),
    mode: 'trusted' as const,
  };
  const { screen } = await renderMessages(
    <MediaHoldContext value={hold}>
      <ChatContent event={messageBy(INES, `${pictures[0]} :wave:`, { tags: [['emoji', 'wave', unknown]] })} />
      <ChatContent event={messageBy(LENA, `${pictures[1]}\n${unknown}`)} />
      <ChatContent event={messageBy(LENA, ':wave:', { tags: [['emoji', 'wave', unknown]] })} />
      <ChatContent event={messageBy(LENA, 'https://unknown.example/e.mp3')} />
    </MediaHoldContext>,
  );
  await expect.element(screen.getByText('Audio on unknown.example')).toBeVisible();
  await expect.element(screen.getByText('Image from a new member')).toBeVisible();
  await expect.element(screen.getByText('2 images on unknown.example')).toBeVisible();
  expect(screen.container.querySelectorAll('img, audio')).toHaveLength(0);
  await screen.getByRole('button', { name: 'Load', exact: true }).first().click();
  await vi.waitFor(() => expect(screen.container.querySelectorAll(`img[src^="blob:"]`)).toHaveLength(1));
  await expect.element(screen.getByText('2 images on unknown.example')).toBeVisible();
});

test('a held-back card is a plain link until the reader loads previews', async () => {
  const gift = `https://ostrel.example/gift/${safeNpubEncode(MIRA)}`;
  const hold = { media: () => true, host: () => true, mode: 'never' as const };
  const { screen } = await renderMessages(
    inRouter(
      <MediaHoldContext value={hold}>
        <ChatContent event={messageBy(MIRA, gift)} />
      </MediaHoldContext>,
    ),
  );
  await expect.element(screen.getByRole('link', { name: gift })).toBeVisible();
  await screen.getByRole('button', { name: 'Load previews' }).click();
  await expect.element(screen.getByText('A gift from Mira')).toBeVisible();
});

test('a gift card does not name a giver who is not the author of the message', async () => {
  const gift = `https://ostrel.example/gift/${safeNpubEncode(MIRA)}`;
  const { screen } = await renderMessages(inRouter(<ChatContent event={messageBy(INES, gift)} />));
  await expect.element(screen.getByRole('link', { name: 'Open gift' })).toBeVisible();
  await expect.element(screen.getByText('A gift from Mira')).not.toBeInTheDocument();
});

const npub = `nostr:${safeNpubEncode(ADA)}`;

test.each([
  ['letters', 'hello '.repeat(6_700)],
  ['mentions', `${npub} `.repeat(900)],
  ['emphasis', '**a** _b_ ||c|| '.repeat(2_500)],
  ['levels', `${'> '.repeat(5_000)}${'- '.repeat(5_000)}${'**'.repeat(5_000)}`],
  ['table cells', `|a|b|\n|-|-|\n${'|a|b|\n'.repeat(6_000)}`],
])('a message made of %s renders few elements until the reader opens it', async (_, content) => {
  const { screen } = await show(content);
  await expect.element(screen.getByRole('button', { name: 'Read more' })).toBeVisible();
  expect(screen.container.querySelectorAll('*').length).toBeLessThan(600);
  expect(screen.container.textContent.length).toBeLessThan(4_000);
});

test.each([
  ['an action of 30,000 lines', messageBy(JONAH, '/me waves'), `waves${'\n'.repeat(30_000)}again`],
  [
    'a message with 300 files',
    messageBy(JONAH, 'look', {
      tags: Array.from({ length: 300 }, (_, at) => ['imeta', `url ${SITE}/${at}`, 'm application/zip']),
    }),
    undefined,
  ],
])('%s is collapsed to less than 300 px', async (_, event, contentOverride) => {
  const { screen } = await renderMessages(inRouter(<ChatContent event={event} contentOverride={contentOverride} />));
  await expect.element(screen.getByRole('button', { name: 'Read more' })).toBeVisible();
  expect(screen.container.getBoundingClientRect().height).toBeLessThan(300);
});

test('formulas and code that take too long stay plain text, and the next ones still render', async () => {
  const bomb = `\\def\\a{${'x'.repeat(900)}}${'\\a'.repeat(500)}`;
  const { screen } = await show(
    `$$${bomb}$$\n$a^2$\n\`\`\`md\n${'[a]('.repeat(4_900)}\n\`\`\`\n\`\`\`js\nlet a\n\`\`\``,
  );
  await screen.getByRole('button', { name: 'Read more' }).click();
  await vi.waitFor(() => {
    expect(screen.container.querySelectorAll('.katex')).toHaveLength(1);
    expect(screen.container.querySelector('.hljs-keyword')?.textContent).toBe('let');
  });
  expect(screen.container.textContent).toContain(bomb);
});

test('a word of 30,000 letters is laid out without kerning, which would take seconds', async () => {
  const { screen } = await show('W'.repeat(30_000));
  const inOneWord = screen.container.querySelector('[dir=auto]')!;
  // With kerning, laying out these lines takes seconds.
  expect(getComputedStyle(inOneWord).fontKerning).toBe('none');
});

test('a message re-renders only if it has changed', async () => {
  const reads = [0, 0];
  const messages = ['one', 'two'].map((text, index) => {
    const read = () => {
      reads[index] = (reads[index] ?? 0) + 1;
      return text;
    };
    return Object.defineProperty(messageBy(JONAH, text), 'content', { get: read, enumerable: true });
  });
  const draw = (list: typeof messages) => list.map((event, index) => <ChatContent key={index} event={event} />);
  const { screen, update } = await renderMessages(draw(messages));
  await expect.element(screen.getByText('two')).toBeVisible();
  const [before] = reads;
  update(draw(messages.map((message, index) => (index === 1 ? { ...message, content: 'three' } : message))));
  await expect.element(screen.getByText('three')).toBeVisible();
  expect(reads[0]).toBe(before);
});

test('an encrypted picture is shown by its thumbnail, which has the same key and another hash', async () => {
  const { key, nonce, originalHash } = await encryptAttachmentFile(new File(['the large one'], 'large.png'));
  const canvas = new OffscreenCanvas(40, 20);
  canvas.getContext('2d')?.fillRect(0, 0, 40, 20);
  const small = await encryptAttachmentWith(new File([await canvas.convertToBlob()], 'small.png'), key, nonce);
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(small.file));
  const { screen } = await show(`${SITE}/large`, [
    [
      'imeta',
      `url ${SITE}/large`,
      `thumb ${SITE}/small`,
      'm image/webp',
      'encryption-algorithm aes-gcm',
      `decryption-key ${key}`,
      `decryption-nonce ${nonce}`,
      `ox ${originalHash}`,
    ],
  ]);
  await vi.waitFor(() => expect(screen.container.querySelector('img')?.naturalWidth).toBe(40));
  expect(fetched.mock.calls.map(([input]) => input)).toEqual([`${SITE}/small`]);
  fetched.mockRestore();
});
