// Measured from the texts to the finished layout. The library handles only Markdown. The app also handles mentions,
// pictures, code, formulas and misleading links.
import { serveBrowserPage } from '../browser-page.ts';

interface ContentPage {
  drawMessages(side: 'ours' | 'theirs'): void;
}

const open = await serveBrowserPage('test/bench/content-page.tsx');
const page = await open('');
await page.waitForFunction(() => 'drawMessages' in globalThis);
const draw = (side: 'ours' | 'theirs') =>
  page.evaluate((which) => (globalThis as unknown as ContentPage).drawMessages(which), side);

export default {
  name: 'draw 300 messages',
  peer: 'marked and innerHTML',
  atMost: 3.5,
  ours: () => draw('ours'),
  theirs: () => draw('theirs'),
};
