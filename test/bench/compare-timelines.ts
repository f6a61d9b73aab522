import type { Page } from 'playwright-core';
import { serveBrowserPage } from './browser-page.ts';
import type { TimelineScene } from './timeline-page.tsx';

/** Outside the module, since a runner may load the modules of each row anew. */
const shared = globalThis as { openTimelinePage?: Promise<(scene: string) => Promise<Page>> };

/** Both scenes last the same number of frames, so that the one that drops some takes longer. */
export async function compareTimelines(name: string, ours: TimelineScene, peer: string, theirs: TimelineScene) {
  const open = await (shared.openTimelinePage ??= serveBrowserPage('test/bench/timeline-page.tsx'));
  return { name, peer, atLeast: 0.95, ours: await playing(open, ours), theirs: await playing(open, theirs) };
}

async function playing(open: (scene: string) => Promise<Page>, scene: TimelineScene): Promise<() => Promise<void>> {
  const page = await open(scene);
  await page.waitForFunction(() => 'playScene' in globalThis);
  return () => page.evaluate(() => (globalThis as unknown as { playScene: () => Promise<void> }).playScene());
}
