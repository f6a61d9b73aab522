import type { Page } from 'playwright-core';
import { serveBrowserPage } from './browser-page.ts';
import type { TimelineScene } from './timeline-page.tsx';

/** On `globalThis`, because the test runner may load the modules again for each benchmark. */
const shared = globalThis as { openTimelinePage?: Promise<(scene: string) => Promise<Page>> };

/** Both scenes have the same number of frames, so a scene that drops frames takes longer. */
export async function compareTimelines(name: string, ours: TimelineScene, peer: string, theirs: TimelineScene) {
  const open = await (shared.openTimelinePage ??= serveBrowserPage('test/bench/timeline-page.tsx'));
  return { name, peer, atLeast: 0.95, ours: await playing(open, ours), theirs: await playing(open, theirs) };
}

async function playing(open: (scene: string) => Promise<Page>, scene: TimelineScene): Promise<() => Promise<void>> {
  const page = await open(scene);
  await page.waitForFunction(() => 'playScene' in globalThis);
  return () => page.evaluate(() => (globalThis as unknown as { playScene: () => Promise<void> }).playScene());
}
