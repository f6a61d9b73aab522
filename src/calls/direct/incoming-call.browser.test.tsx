import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { DmCallOffer } from './call-signals.ts';
import { IncomingCall } from './incoming-call.tsx';

test('the dialog of an incoming call names the caller', async () => {
  const offer = { author: MIRA, callId: '1' } as DmCallOffer;
  await renderMessages(<IncomingCall offer={offer} calls={{ accept: () => {}, decline: () => {} }} />);
  await expect.element(page.getByRole('dialog', { name: 'Incoming call' })).toHaveAccessibleDescription('Mira');
});

test('a call in the background shows one system notification while it rings, however many tabs are open', async () => {
  const shown = new Set<string>();
  let count = 0;
  let click = () => {};
  class Recorded {
    static readonly permission = 'granted';
    readonly #text: string;
    constructor(title: string, { body }: NotificationOptions) {
      this.#text = `${title}: ${body}`;
      shown.add(this.#text);
      count++;
    }
    set onclick(onClick: () => void) {
      click = onClick;
    }
    close() {
      shown.delete(this.#text);
    }
  }
  vi.stubGlobal('Notification', Recorded);
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    focus.mockRestore();
  });
  // A background page loads no profiles by itself, so only the relay knows this caller.
  const caller = 'e5'.repeat(32) as Pubkey;
  const profile = { id: '', sig: '', kind: 0, pubkey: caller, created_at: 1, tags: [], content: '{"name":"Nora"}' };
  const nostr = { query: async () => [profile] } as unknown as RelayPool;
  const offer = { author: caller, callId: '2' } as DmCallOffer;
  const tab = <IncomingCall offer={offer} calls={{ accept: () => {}, decline: () => {} }} />;
  const { update } = await renderMessages(
    <NostrContext value={{ nostr }}>
      {tab}
      {tab}
    </NostrContext>,
  );
  await expect.poll(() => [...shown]).toEqual(['Nora: Incoming call…']);
  const bringToFront = vi.spyOn(window, 'focus').mockReturnValue();
  click();
  expect(bringToFront).toHaveBeenCalledOnce();
  update(null);
  await expect.poll(() => shown.size).toBe(0);
  expect(count).toBe(1);
});
