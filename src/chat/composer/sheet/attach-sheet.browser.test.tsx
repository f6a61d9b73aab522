import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { installPhoneShell, type ScriptedPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { runBackHandlers } from '#src/shell/gestures/back-stack.ts';
import { AttachSheet } from './attach-sheet.tsx';
import type { AttachSheetProps, AttachTile } from './attach-tiles.tsx';

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
const ITEMS = Array.from({ length: 90 }, (_, at) => ({
  id: String(at),
  uri: PIXEL,
  name: `roof-${at}.jpg`,
  mime: 'image/jpeg',
  size: 1_000,
  video: at === 2,
  duration: at === 2 ? 65_000 : 0,
  modified: 1_700_000_000 - at,
}));

const onPick = vi.fn<AttachSheetProps['onPickGalleryItems']>();
const heard: string[] = [];
let shell: ScriptedPhoneShell | undefined;
let access = 'full';
beforeEach(async () => {
  access = 'full';
  heard.length = 0;
  await page.viewport(390, 844);
});
afterEach(() => {
  shell?.remove();
  shell = undefined;
  vi.clearAllMocks();
});

const tile = (label: string): AttachTile => ({
  id: label,
  label,
  icon: null,
  onSelect: () => heard.push(label),
});

function Host({ apps }: { readonly apps: readonly AttachTile[] }) {
  const [open, setOpen] = useState(true);
  return (
    <QueryClientProvider client={new QueryClient()}>
      <button type="button" onClick={() => setOpen(true)}>
        Open again
      </button>
      <AttachSheet
        open={open}
        onOpenChange={setOpen}
        actions={[tile('File')]}
        apps={apps}
        onPickGalleryItems={onPick}
      />
    </QueryClientProvider>
  );
}
const show = (...apps: AttachTile[]) => render(<Host apps={apps} />);

function showOnPhone(...apps: AttachTile[]) {
  shell = installPhoneShell('android', {
    MediaGallery: {
      checkAccess: () => ({ access }),
      requestAccess: () => ({ access: (access = 'limited') }),
      list: ({ limit, offset }: { limit: number; offset: number }) => ({
        // A new photo shifts the older ones to the next page.
        items: ITEMS.slice(Math.max(0, offset - 1), offset + limit),
        more: offset + limit < ITEMS.length,
      }),
      thumbnail: () => ({ path: PIXEL }),
    },
  });
  return show(...apps);
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const sheet = page.getByRole('dialog', { name: 'Attach' });
const topOf = async () => (await sheet.findElement()).getBoundingClientRect().top;

test('without a gallery, the sheet shows the actions, and the apps on a second page', async () => {
  await show(tile('Watch together'));
  await button('Apps').click();
  await button('Back').click();
  await button('Apps').click();
  await button('Watch together').click();
  await expect.element(sheet).not.toBeInTheDocument();
  expect(heard).toEqual(['Watch together']);
});

test('photos are attached in the order of selection, and scrolling loads the next page', async () => {
  await showOnPhone();
  await button('Select: roof-4.jpg').click();
  await button('Video roof-2.jpg').click();
  await button('Select: roof-0.jpg').click();
  await button('Select: roof-4.jpg').click();
  await button('Mark as spoiler').click();
  const scroller = document.querySelector('[data-sheet-scroll]')!;
  scroller.scrollTop = scroller.scrollHeight;
  await expect.poll(() => document.querySelectorAll('[data-sheet-scroll] img').length).toBeGreaterThan(0);
  await expect.element(button('Photo roof-89.jpg')).toBeInTheDocument();
  expect(page.getByRole('button', { name: /^Photo|^Video/ }).elements()).toHaveLength(ITEMS.length);
  await button('Add 2 items').click();
  expect(onPick.mock.calls).toEqual([[[ITEMS[2], ITEMS[0]], { spoiler: true }]]);
  await expect.element(sheet).not.toBeInTheDocument();

  await button('Open again').click();
  await button('Photo roof-1.jpg').click();
  expect(onPick).toHaveBeenLastCalledWith([ITEMS[1]], { spoiler: false });
});

test('photos appear after the user allows access, and reload when the user returns to the page', async () => {
  access = 'prompt';
  await showOnPhone();
  await button('Allow access').click();
  await button('Select: roof-0.jpg').click();
  await expect.element(button('Add 1 item')).toBeInTheDocument();
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(button('Add 1 item')).not.toBeInTheDocument();
  await expect.element(button('Manage')).toBeInTheDocument();
});

async function drag(fromY: number, toY: number): Promise<void> {
  const target = await sheet.findElement();
  const fire = (type: string, clientY: number) => {
    const touch = new Touch({ identifier: 1, target, clientX: 100, clientY });
    const touches = type === 'touchend' ? [] : [touch];
    target.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, touches, changedTouches: [touch] }));
  };
  fire('touchstart', fromY);
  for (let step = 1; step <= 5; step++) {
    await new Promise((resolve) => setTimeout(resolve, 20));
    fire('touchmove', fromY + ((toY - fromY) * step) / 5);
  }
  // A finger that rests before lifting doesn't flick.
  await new Promise((resolve) => setTimeout(resolve, 120));
  fire('touchend', toY);
}

test('the sheet follows a drag, and Back first collapses it, then leaves the apps', async () => {
  await showOnPhone(tile('Commands'));
  const peek = Math.round(844 * 0.44);
  await expect.poll(async () => Math.abs((await topOf()) - peek)).toBeLessThan(3);
  await drag(500, 250);
  await expect.poll(topOf).toBe(0);
  await drag(100, 160);
  await expect.poll(topOf).toBe(0);
  expect(runBackHandlers()).toBe(true);
  await expect.poll(async () => Math.abs((await topOf()) - peek)).toBeLessThan(3);

  await button('Apps').click();
  await expect.element(button('Commands')).toBeInTheDocument();
  runBackHandlers();
  await expect.element(button('File')).toBeInTheDocument();
  await expect.poll(async () => Math.abs((await topOf()) - peek)).toBeLessThan(3);
  await drag(400, 700);
  await expect.element(sheet).not.toBeInTheDocument();
});
