import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { railHostElement, RailSlot } from './rail-slot.tsx';

function Pages({ shown }: { readonly shown: readonly string[] }) {
  return shown.map((page) => (
    <section key={page} id={page}>
      <RailSlot />
    </section>
  ));
}

test('the rail moves to the newest page, and back to the previous one when that closes', () => {
  const root = createRoot(document.createElement('div'));
  const placeAfter = (...shown: string[]) => {
    act(() => root.render(<Pages shown={shown} />));
    return railHostElement().closest('section')?.id;
  };
  expect(placeAfter('chat')).toBe('chat');
  expect(placeAfter('chat', 'settings')).toBe('settings');
  expect(placeAfter('chat')).toBe('chat');
  expect(placeAfter('discover')).toBe('discover');
  expect(placeAfter()).toBeUndefined();
});
