import { expect, test, vi } from 'vitest';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';

interface TabWindow extends Window {
  outbox: typeof import('./outbox.ts');
  retry: typeof import('./outbox-retry.ts');
}

/** Like another tab, a frame has its own modules and memory, and shares the storage and the locks. */
async function openTab(): Promise<TabWindow> {
  const frame = document.createElement('iframe');
  const urlOf = (file: string) => `${window.location.origin}/src/core/publish/${file}.ts`;
  // The first line is needed because files served by the test runner load others through it.
  frame.srcdoc = `<script type="module">
    window.__vitest_browser_runner__ = parent.__vitest_browser_runner__;
    window.outbox = await import('${urlOf('outbox')}');
    window.retry = await import('${urlOf('outbox-retry')}');
  </script>`;
  document.body.append(frame);
  await vi.waitFor(() => expect(frame.contentWindow).toHaveProperty('retry'));
  return frame.contentWindow as TabWindow;
}

const note = (n: number): NostrEvent => ({
  id: `note-${n}`,
  pubkey: 'ana',
  kind: 1,
  created_at: n,
  tags: [],
  content: '',
  sig: 'signed',
});

test('two tabs that queue events concurrently lose none, and send each event once', async () => {
  const tabs = [await openTab(), await openTab()];
  const relays = Array.from({ length: 20 }, (_, n) => `wss://relay-${n}.example`);
  await Promise.all(relays.map((url, n) => tabs[n % 2]!.outbox.enqueueOutbox(note(0), undefined, [url])));
  const [record] = await tabs[0]!.outbox.listOutbox();
  expect(record?.relays?.toSorted()).toEqual(relays.toSorted());
  await tabs[0]!.outbox.deleteOutboxRecord(note(0).id);

  const notes = Array.from({ length: 10 }, (_, n) => note(n));
  await Promise.all(notes.map((event, n) => tabs[n % 2]!.outbox.enqueueOutbox(event)));
  const sent: string[] = [];
  const relay = {
    event: async ({ id }: NostrEvent) => {
      sent.push(id);
      await new Promise((resolve) => setTimeout(resolve, 20));
    },
  };
  const pool = { writeRelays: ['wss://relay.example'], relay: () => relay } as unknown as RelayPool;
  const stops = tabs.map(({ retry }) => retry.startOutboxRetry(pool, 8_000));
  await vi.waitFor(async () => expect(await tabs[0]!.outbox.listOutbox()).toEqual([]));
  for (const stop of stops) stop();
  expect(sent.toSorted()).toEqual(notes.map(({ id }) => id));
});
