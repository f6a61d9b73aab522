// The least that a message between two pages can cost: a signed event over the same relay, shown as one line of text.
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { emptyPage, PAUSE_MS, relayUrl } from './chat.ts';

/** The size of a short message as it is sent. */
const CONTENT_CHARS = 1_400;
const KIND = 1_059;

export async function openBareWay(): Promise<() => Promise<number>> {
  const secretKey = generateSecretKey();
  const url = await relayUrl();
  const [writer, reader] = await Promise.all([emptyPage(), emptyPage()]);
  await Promise.all([writer, reader].map((page) => connect(page, url, getPublicKey(secretKey))));
  let sent = 0;
  return async () => {
    // Each text is different, because a relay forwards an event only once.
    const content = `${sent++}`.padEnd(CONTENT_CHARS, 'x');
    const event = finalizeEvent(
      { kind: KIND, created_at: Math.floor(Date.now() / 1000), tags: [], content },
      secretKey,
    );
    // The same pause as before a message in the app, because a page that has just been busy answers faster.
    await reader.waitForTimeout(PAUSE_MS);
    const arrival = reader.evaluate(() => (globalThis as unknown as BarePage).nextLine());
    const sentMs = await writer.evaluate(
      (text) => {
        const now = performance.timeOrigin + performance.now();
        (globalThis as unknown as BarePage).socket.send(text);
        return now;
      },
      JSON.stringify(['EVENT', event]),
    );
    return (await arrival) - sentMs;
  };
}

interface BarePage {
  socket: WebSocket;
  nextLine: () => Promise<number>;
}

const connect = (page: Page, url: string, author: string): Promise<void> =>
  page.evaluate(
    async ([address, pubkey]) => {
      const socket = new WebSocket(address);
      const own = globalThis as unknown as BarePage;
      own.socket = socket;
      own.nextLine = () =>
        new Promise((resolve) => {
          socket.onmessage = ({ data }: MessageEvent<string>) => {
            const [type, , event] = JSON.parse(data) as [string, string, { readonly id: string }];
            if (type !== 'EVENT') return;
            document.body.append(Object.assign(document.createElement('p'), { textContent: event.id }));
            resolve(performance.timeOrigin + performance.now());
          };
        });
      await new Promise((resolve, reject) => {
        socket.onopen = resolve;
        socket.onerror = reject;
      });
      socket.send(JSON.stringify(['REQ', 'new', { authors: [pubkey], limit: 0 }]));
    },
    [url, author] as const,
  );
