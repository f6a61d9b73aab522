// How images sent by a newcomer could harm the pages of others.
import { crc32, deflateSync } from 'node:zlib';
import { decode } from 'nostr-tools/nip19';
import { finalizeEvent } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/**
 * Both tests share these relays, so messages of the first are still there in the second. Each test
 * waits for its own words.
 */
const { browser, network } = await openOwnRelays();

const bob = member('bob');
const put = (bytes: Uint8Array, type: string) => network.media.put(new Uint8Array(bytes), type, bob.pubkey);

/**
 * Called before the page opens, so the message is already on every relay when Alice signs in.
 */
async function send(text: string, tags: string[][] = []): Promise<void> {
  const wraps = await writeMessages('chat', [{ text, tags, ms: Date.now() }]);
  for (const relay of network.relays) relay.add(...wraps);
}

/** An SVG in which each line draws the previous one ten times. */
function drawingWithoutEnd(): Uint8Array {
  // `g1` draws the path 10 times, `g2` 100 times, and `g9` 1,000,000,000 times. The nine groups
  // need only 90 `use` elements, so the file stays small.
  const lines = Array.from({ length: 9 }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}"/>`.repeat(10)}</g>`);
  const text = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><defs><path id="g0" d="M0 0h1v1z"/>${lines.join('')}</defs><use href="#g9"/></svg>`;
  return new TextEncoder().encode(text);
}

/** A PNG of a single colour, whose file is small. */
function hugePicture(side: number): Uint8Array {
  // The length counts only the data, while the checksum covers the name and the data, as the PNG
  // format requires.
  const chunk = (name: string, data: Uint8Array) => {
    const body = Buffer.concat([Buffer.from(name), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const head = Buffer.alloc(13);
  head.writeUInt32BE(side);
  head.writeUInt32BE(side, 4);
  head.set([8, 2], 8);
  // Each row has one leading byte and three bytes for each pixel. A side of 16,000 gives
  // 768,016,000 bytes, which shrink to a small file because all of them are zero.
  const rows = deflateSync(Buffer.alloc(side * (1 + 3 * side)), { level: 1 });
  const start = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([start, chunk('IHDR', head), chunk('IDAT', rows), chunk('IEND', Buffer.alloc(0))]);
}

/** The longest time for which the page was blocked since it was opened, in milliseconds. */
async function longestPause(lastWords: string): Promise<{ readonly page: Page; readonly ms: number }> {
  const device = await network.openDevice(browser, { viewport: { width: 1440, height: 900 } });
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  await page.getByRole('article').filter({ hasText: lastWords }).waitFor();
  // Sets a timer of 20 ms again and again for six seconds. While the page is blocked, the timer
  // fires late, so the largest gap between two ticks is the longest pause. On an idle page it
  // stays near 20.
  const ms = await page.evaluate(async () => {
    let [longest, last] = [0, performance.now()];
    for (const endMs = last + 6_000; last < endMs;) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });
  return { page, ms };
}

test('an SVG made to freeze the page is blocked as avatar, image and emoji', async () => {
  const url = put(drawingWithoutEnd(), 'image/svg+xml');
  const { data: secretKey } = decode(bob.nsec) as { data: Uint8Array };
  const profile = { kind: 0, tags: [], created_at: Math.floor(Date.now() / 1000), content: '' };
  const content = JSON.stringify({ name: 'Bob Hill', picture: url });
  // Profiles are replaceable events, so this one, dated now, takes the place of an older profile
  // of Bob. It goes out before the page opens.
  for (const relay of network.relays) relay.add(finalizeEvent({ ...profile, content }, secretKey));
  // One address serves three uses: as avatar through the profile, as image in the text, and as
  // emoji through the tag.
  await send(`Look at me :wave:\n${url}`, [['emoji', 'wave', url]]);
  const { page, ms } = await longestPause('Look at me');
  expect(ms).toBeLessThan(2_000);
  await page.getByText('Image unavailable').waitFor();
  await page.context().close();
});

test('very large images are not loaded before the user asks for them', async () => {
  const url = put(hugePicture(16_000), 'image/png');
  // The queries `?0` to `?9` make ten different addresses, so the page can't treat the pictures as
  // a single one.
  await send(`Ten of them\n${Array.from({ length: 10 }, (_, at) => `${url}?${at}\n\nand`).join('\n')}`);
  const { page, ms } = await longestPause('Ten of them');
  expect(ms).toBeLessThan(2_000);
  await page.getByText('Image is large (16000 × 16000)').first().waitFor();
  await page.context().close();
});
