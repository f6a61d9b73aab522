import '#src/styles/styles.css';
import { onlineManager } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { MediaView } from '../content/token-view.ts';
import { RichLinkCard } from './rich-link-card.tsx';

const media = { holdReason: () => undefined } as unknown as MediaView;
const answerWith = (answer: object | null) =>
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(answer));

test.each([
  ['is shown small beside the text', 120, 60, 80, 80],
  ['is shown in its own proportions below the text', 300, 600, 160, 320],
])('a preview image of unknown size %s', async (_, width, height, shownWidth, shownHeight) => {
  answerWith({ type: 'link', title: 'Roof', thumbnail_url: URL.createObjectURL(await paintPicture(width, height)) });
  await renderMessages(<RichLinkCard url={`https://roof.example/${width}`} media={media} />);
  // Still waits for the network.
  await expect.element(page.getByRole('link', { name: `https://roof.example/${width}` })).toBeVisible();
  onlineManager.setOnline(true);
  const picture = page.getByRole('button', { name: 'View image' });
  await expect.poll(() => picture.element().getBoundingClientRect().width).toBe(shownWidth);
  expect(picture.element().getBoundingClientRect().height).toBe(shownHeight);
});

test.each([
  ['a page with a preview', { type: 'link', title: 'Roof', provider_name: 'OSTREL' }, 'roof.example · Roof'],
  ['a page without one', null, /^https:/],
])('when it loads again, %s has the same height from the start', async (name, answer, link) => {
  const url = `https://roof.example/${name.length}`;
  const show = async () => {
    const { screen } = await renderMessages(<RichLinkCard url={url} media={media} />);
    onlineManager.setOnline(true);
    return screen;
  };
  const heightOf = ({ container }: Awaited<ReturnType<typeof show>>) => container.getBoundingClientRect().height;
  answerWith(answer);
  const first = await show();
  await expect.element(page.getByRole('link', { name: link })).toBeVisible();
  // The link is also shown while the answer is awaited.
  await expect.poll(() => first.container.querySelector('.skeleton')).toBeNull();
  const height = heightOf(first);
  await first.unmount();
  vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}));
  const second = await show();
  await expect.poll(() => heightOf(second)).toBe(height);
});
