import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SyncStatusIndicator, type SyncStatusIndicatorProps } from './sync-status-indicator.tsx';

const ring = page.getByRole('button', { name: 'Syncing. Tap for details.' });
const older = { label: 'older messages' };
const here = { label: '#antennas', detail: '12 messages', scope: 't2:a' };

test('a sync that takes longer is shown by name, that of the open channel first', async () => {
  const draw = (activities: SyncStatusIndicatorProps['activities']) => (
    <SyncStatusIndicator activities={activities} priorityScope="t2:a" />
  );
  const screen = await render(draw([older]));
  expect(ring.elements()).toEqual([]);
  await screen.rerender(draw([]));
  await screen.rerender(draw([older, here]));
  await ring.click();
  await expect.element(page.getByText('Syncing #antennas: 12 messages')).toBeVisible();
  await expect.element(page.getByText('…and 1 more conversation catching up in the background.')).toBeVisible();
  await screen.rerender(draw([]));
  expect(ring.elements()).toEqual([]);
});
