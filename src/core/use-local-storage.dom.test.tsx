import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useLocalStorage } from './use-local-storage.ts';

let root: Root;
let state: ReturnType<typeof useLocalStorage<string[]>>;

function Probe({ name }: { name: string }) {
  const current = useLocalStorage<string[]>(name, ['initial']);
  // oxlint-disable-next-line react/globals
  state = current;
  return null;
}
const show = (name: string) => act(() => root.render(<Probe name={name} />));
const otherTab = (key: string, newValue: string | null) => {
  if (newValue === null) localStorage.removeItem(key);
  else localStorage.setItem(key, newValue);
  act(() => void window.dispatchEvent(new StorageEvent('storage', { key, newValue })));
};

beforeEach(() => {
  localStorage.clear();
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('useLocalStorage follows its key, and applies several updates of one event in sequence', () => {
  localStorage.setItem('a', '["stored"]');
  localStorage.setItem('b', '');
  show('a');
  expect(state[0]).toEqual(['stored']);
  act(() => {
    state[1]((list) => [...list, 'x']);
    state[1]((list) => [...list, 'y']);
  });
  expect(localStorage.getItem('a')).toBe('["stored","x","y"]');
  show('b');
  expect(state[0]).toEqual(['initial']);
  act(() => state[1](state[0]));
  expect(localStorage.getItem('b')).toBe('');
});

test('useLocalStorage adopts values from other tabs, but no deletions and no invalid JSON', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  show('a');
  otherTab('a', '["other"]');
  otherTab('b', '["wrong key"]');
  otherTab('a', null);
  otherTab('a', '{');
  expect(state[0]).toEqual(['other']);
  expect(warn.mock.calls.map(([text]) => text)).toEqual(['Failed to sync a from localStorage:']);
});

test('an update builds on the value that another tab has just written', () => {
  show('a');
  localStorage.setItem('a', '["other"]');
  act(() => state[1]((list) => [...list, 'x']));
  expect(state[0]).toEqual(['other', 'x']);
});

test('useLocalStorage keeps its value in memory without localStorage, and logs warnings', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.stubGlobal('localStorage', undefined);
  show('a');
  act(() => state[1](['kept']));
  expect(state[0]).toEqual(['kept']);
  expect(new Set(warn.mock.calls.map(([text]) => text))).toEqual(
    new Set(['Failed to load a from localStorage:', 'Failed to save a to localStorage:']),
  );
});
