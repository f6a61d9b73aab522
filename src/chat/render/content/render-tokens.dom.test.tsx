import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { renderTokenRun } from './render-tokens.tsx';
import type { TokenView } from './token-view.ts';

const VIEW: TokenView = {
  emojis: new Map(),
  emojiClass: undefined,
  highlight: undefined,
  noMentionAtPrefix: false,
  glossary: undefined,
  isRollCall: false,
  formulaSpace: 0,
  author: 'a'.repeat(64),
  hasQuotes: false,
  media: {
    messageId: 'b'.repeat(64),
    channelId: undefined,
    holdReason: () => undefined,
    isAuthorBlocked: false,
    isHeld: false,
    reveal: () => {},
    openImage: () => {},
  },
};

test.each([
  ['magnet-link', 'magnet:?xt=urn:btih:ab'],
  ['nsite-link', `nsite://${'1'.repeat(50)}blog`],
] as const)('a %s links to its own URL, which another app opens', (type, url) => {
  const page = document.createElement('div');
  const root = createRoot(page);
  act(() => root.render(renderTokenRun([{ type, url }], VIEW)));
  expect(page.querySelector('a')?.getAttribute('href')).toBe(url);
  act(() => root.unmount());
});

test('an event link rendered in place of its card starts on a new line', () => {
  const page = document.createElement('div');
  const root = createRoot(page);
  const event = { type: 'nevent-embed', eventId: 'c'.repeat(64) } as const;
  act(() => root.render(renderTokenRun([{ type: 'text', value: 'Look' }, event], VIEW)));
  expect(page.querySelector('.block')?.textContent).toMatch(/^nevent1/);
  act(() => root.unmount());
});
