import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { UnreadTitle, usePageTitle } from './page-title.ts';

function Place({ title }: { readonly title: string | undefined }) {
  usePageTitle(title);
  return null;
}

test('the page title names the topmost page and counts the unread conversations', async () => {
  const root = createRoot(document.createElement('div'));
  const titleOf = async (channel: string | undefined, overlay?: string, rooms = 0, dms = 0) => {
    await act(async () =>
      root.render(
        <>
          <Place title={channel} />
          {overlay && <Place title={overlay} />}
          <UnreadTitle kind="channels" count={rooms} />
          <UnreadTitle kind="private messages" count={dms} />
        </>,
      ),
    );
    return document.title;
  };
  expect(await titleOf(undefined)).toBe('OSTREL');
  expect(await titleOf('antennas')).toBe('antennas · OSTREL');
  expect(await titleOf('antennas', 'Settings', 2, 1)).toBe('(3) Settings · OSTREL');
  expect(await titleOf('rooftop', 'Settings', 2)).toBe('(2) Settings · OSTREL');
  expect(await titleOf('rooftop')).toBe('rooftop · OSTREL');
  await act(async () => root.unmount());
  expect(document.title).toBe('OSTREL');
});
