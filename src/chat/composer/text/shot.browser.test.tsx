import { npubEncode } from 'nostr-tools/nip19';
import { test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { renderComposer } from './composer.fixture.tsx';

const ANN = 'a1'.repeat(32) as Pubkey;
const ann = `nostr:${npubEncode(ANN)}`;
const PARTY = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><circle cx="5" cy="5" r="5" fill="tomato"/></svg>')}`;

test('shot', async () => {
  await page.viewport(900, 900);
  const { field } = await renderComposer({
    names: { [ANN]: 'Ann Arbor' },
    rows: 20,
    emojiUrl: (code) => (code === 'party' ? PARTY : undefined),
    text: `Hello **bold words here** and *italic ones too* with __underline__, ~~gone~~ and ||a spoiler|| and \`some code()\` then a long tail of plain text that wraps a bit.\n> a quote with ${ann} in it\n## Heading here\n-# small print\n- item one\n- item two https://example.com/path?x=1.\n\`\`\`js\nconst a = 1;\n\`\`\`\nHey ${ann}, a :party: and :party: done 😀 emoji\nשלום עולם **מודגש** abc\tdef`,
  });
  await document.fonts.ready;
  await new Promise((r) => setTimeout(r, 500));
  await page.screenshot({ path: '/work/main/.local/composer-shots/a.png' });
  field.focus();
  field.setSelectionRange(8, 24);
  await new Promise((r) => setTimeout(r, 200));
  await page.screenshot({ path: '/work/main/.local/composer-shots/b.png' });
  console.log(JSON.stringify([field.getBoundingClientRect(), document.querySelector('[role=toolbar]')?.getBoundingClientRect(), innerWidth, innerHeight, document.body.getBoundingClientRect()]));
  document.querySelectorAll<HTMLElement>('.rt-overlay').forEach((e) => (e.style.display = 'none'));
  field.classList.remove('rt-input');
  await page.screenshot({ path: '/work/main/.local/composer-shots/c.png' });
  void userEvent;
});
