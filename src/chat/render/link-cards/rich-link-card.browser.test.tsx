import '#src/styles/styles.css';
import { onlineManager } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { MediaView } from '../content/token-view.ts';
import { RichLinkCard } from './rich-link-card.tsx';

const media = { holdReason: () => undefined } as unknown as MediaView;
test.each([
  ['stands small beside the text', 120, 60, 80, 80],
  ['keeps its form below the text', 300, 600, 160, 320],
])('a picture whose size only it tells %s', async (_, width, height, shownWidth, shownHeight) => {
  const answer = { type: 'link', title: 'Roof', thumbnail_url: URL.createObjectURL(await paintPicture(width, height)) };
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(answer));
  await renderMessages(<RichLinkCard url={`https://roof.example/${width}`} media={media} />);
  // Still waits for the network.
  await expect.element(page.getByRole('link', { name: `https://roof.example/${width}` })).toBeVisible();
  onlineManager.setOnline(true);
  const picture = page.getByRole('button', { name: 'View image' });
  await expect.poll(() => picture.element().getBoundingClientRect().width).toBe(shownWidth);
  expect(picture.element().getBoundingClientRect().height).toBe(shownHeight);
});
