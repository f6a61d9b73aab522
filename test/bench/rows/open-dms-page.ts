// The page must stay usable while the app opens and stores all private messages of an account.
import { serveBrowserPage } from '../browser-page.ts';

interface DmsPage {
  drawAtRest(): Promise<number>;
  drawWhileOpening(): Promise<number>;
}

const open = await serveBrowserPage('test/bench/dms-page.ts');

/** Opens a new device for each measurement. */
async function measure(scene: keyof DmsPage): Promise<number> {
  const page = await open('');
  page.setDefaultTimeout(0);
  await page.waitForFunction(() => 'drawAtRest' in globalThis);
  const frameMs = await page.evaluate((name) => (globalThis as unknown as DmsPage)[name](), scene);
  await page.close();
  return frameMs;
}

export default {
  name: 'draw while 10,000 private messages are opened',
  peer: 'at rest',
  atMost: 1.25,
  ours: () => measure('drawWhileOpening'),
  theirs: () => measure('drawAtRest'),
};
