// The page has to be usable while all private messages of an account are opened and stored.
import { serveBrowserPage } from '../browser-page.ts';

interface LettersPage {
  drawAtRest(): Promise<number>;
  drawWhileOpening(): Promise<number>;
}

const open = await serveBrowserPage('test/bench/letters-page.ts');

/** Each time on a device that has nothing yet. */
async function measure(scene: keyof LettersPage): Promise<number> {
  const page = await open('');
  page.setDefaultTimeout(0);
  await page.waitForFunction(() => 'drawAtRest' in globalThis);
  const frameMs = await page.evaluate((name) => (globalThis as unknown as LettersPage)[name](), scene);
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
