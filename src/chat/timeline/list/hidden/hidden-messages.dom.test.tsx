import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { hiddenMessagesKey, removedMessagesKey } from '#src/core/names/storage-keys.ts';
import {
  forgetRemovedMessages,
  markRemovedMessage,
  removedMessageIds,
  subscribeRemovedMessages,
} from '#src/core/store/removed-messages.ts';
import { hiddenMessageIds, hideMessage, subscribeHiddenMessages, unhideMessage } from './hidden-messages.ts';
import { useHiddenMessages, type HiddenMessages } from './use-hidden-messages.tsx';

const ann = 'a'.repeat(64) as Pubkey;
const bob = 'b'.repeat(64) as Pubkey;
const stored = (pubkey: Pubkey): unknown => JSON.parse(localStorage.getItem(hiddenMessagesKey(pubkey)) ?? 'null');

afterEach(async () => {
  await runExitResets();
  forgetRemovedMessages();
  localStorage.clear();
});

test('each account keeps its own list of the latest 1,000 hidden messages', () => {
  const onChange = vi.fn<() => void>();
  const stop = subscribeHiddenMessages(onChange);
  hideMessage(ann, 'first');
  hideMessage(ann, 'first');
  expect(onChange).toHaveBeenCalledOnce();
  stop();
  expect(hiddenMessageIds(bob).size).toBe(0);
  for (let number = 0; number < 1000; number++) hideMessage(ann, `m${number}`);
  expect(hiddenMessageIds(ann).has('first')).toBe(false);
  expect(stored(ann)).toHaveLength(1000);
  hideMessage(undefined, 'x');
  expect(hiddenMessageIds(undefined).size).toBe(0);
});

test('hideMessage keeps the changes that another tab has stored', () => {
  hideMessage(ann, 'a');
  localStorage.setItem(hiddenMessagesKey(ann), JSON.stringify(['b', 7]));
  hideMessage(ann, 'c');
  expect(stored(ann)).toEqual(['b', 'c']);
  expect([...hiddenMessageIds(ann)]).toEqual(['b', 'c']);
});

test.each([
  [hiddenMessagesKey(ann), subscribeHiddenMessages, hiddenMessageIds],
  [removedMessagesKey(ann), subscribeRemovedMessages, removedMessageIds],
])('subscribers are notified when another tab writes to %s', (key, subscribe, idsOf) => {
  expect([...idsOf(ann)]).toEqual([]);
  const shown: string[][] = [];
  const stop = subscribe(() => shown.push([...idsOf(ann)]));
  localStorage.setItem(key, JSON.stringify(['a']));
  window.dispatchEvent(new StorageEvent('storage', { key }));
  stop();
  expect(shown).toEqual([['a']]);
});

test('without localStorage, messages stay hidden until the page closes', () => {
  const refuse = () => {
    throw new Error('blocked');
  };
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse });
  hideMessage(ann, 'a');
  hideMessage(ann, 'b');
  unhideMessage(ann, 'a');
  expect([...hiddenMessageIds(ann)]).toEqual(['b']);
  vi.unstubAllGlobals();
});

test('useHiddenMessages returns the hidden and removed messages of the current account', () => {
  let shown: HiddenMessages | undefined;
  const Screen = () => {
    shown = useHiddenMessages();
    return null;
  };
  act(() => createRoot(document.createElement('div')).render(<Screen />));
  expect(shown?.canHide).toBe(false);
  act(() => setActivePubkey(ann));
  act(() => shown?.hide('hidden'));
  act(() => markRemovedMessage(ann, 'removed' as EventId));
  expect([...(shown?.hiddenIds ?? [])]).toEqual(['hidden', 'removed']);
  act(() => {
    shown?.unhide('hidden');
    shown?.unhide('removed');
  });
  expect([...(shown?.hiddenIds ?? [])]).toEqual(['removed']);
  act(() => setActivePubkey(bob));
  expect(shown?.hiddenIds.size).toBe(0);
});
