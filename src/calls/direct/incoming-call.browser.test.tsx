import { useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { NostrContext } from '#src/core/relay/nostr-provider.tsx';
import { CompletionList } from '#src/chat/composer/complete/completion-list.tsx';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger } from '#src/shell/ui/inputs/select.tsx';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import type { DmCallOffer } from './call-signals.ts';
import { IncomingCall } from './incoming-call.tsx';

test('the dialog of an incoming call names the caller', async () => {
  const offer = { author: MIRA, callId: '1' } as DmCallOffer;
  await renderMessages(<IncomingCall offer={offer} calls={{ accept: () => {}, decline: () => {} }} />);
  await expect.element(page.getByRole('dialog', { name: 'Incoming call' })).toHaveAccessibleDescription('Mira');
});

function Suggestions() {
  const textareaRef = useRef<HTMLTextAreaElement>(null);
  const [isOpen, setOpen] = useState(true);
  const state = {
    open: isOpen ? { query: 'm', place: {} } : undefined,
    close: () => setOpen(false),
    renderPortal: (list: ReactNode) => createPortal(list, document.body),
  };
  const completions = [{ key: 'mira', row: 'Mira', choose: () => {} }];
  return (
    <>
      <textarea ref={textareaRef} />
      <CompletionList label="People" marker="data-mention-item" {...{ textareaRef, state, completions }} />
    </>
  );
}

const COVERING = {
  menu: (
    <DropdownMenu defaultOpen>
      <DropdownMenuContent>
        <DropdownMenuItem>Reply</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  ),
  select: (
    <Select defaultOpen>
      <SelectTrigger />
      <SelectContent>
        <SelectItem value="de">Deutsch</SelectItem>
      </SelectContent>
    </Select>
  ),
  suggestions: <Suggestions />,
};

test.each([
  ['menu', 'menu'],
  ['select', 'listbox'],
  ['suggestions', 'listbox'],
] as const)('an incoming call closes the open %s that would cover it', async (covering, role) => {
  const offer = { author: MIRA, callId: '3' } as DmCallOffer;
  const pageWith = (call?: ReactNode) => (
    <>
      {COVERING[covering]}
      {call}
    </>
  );
  const { update } = await renderMessages(pageWith());
  await expect.element(page.getByRole(role)).toBeVisible();
  update(pageWith(<IncomingCall offer={offer} calls={{ accept: () => {}, decline: () => {} }} />));
  await expect.poll(() => document.querySelector(`[role=${role}]`)).toBeNull();
  await expect.element(page.getByRole('dialog', { name: 'Incoming call' })).toBeVisible();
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
  const offer = { author: caller, callId: crypto.randomUUID() as string } as DmCallOffer;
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
