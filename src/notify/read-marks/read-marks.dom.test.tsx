import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ReadStateContext, type ReadStateMap } from '#src/accounts/read-marks/read-state-context.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { openRoom } from '#src/core/wire/active-rooms.ts';
import { AndroidReadMarkerDrain } from './phone-rooms.ts';
import { ReadMarkerDismissal } from './read-marker-dismissal.ts';

const marked: [key: string, secs: number][] = [];
let leave: () => void;

beforeEach(() => {
  marked.length = 0;
  vi.useFakeTimers();
});
afterEach(() => {
  act(() => leave());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function show(service: ReactNode, readState: ReadStateMap = {}) {
  const root = createRoot(document.createElement('div'));
  leave = () => root.unmount();
  const value = {
    readState,
    getLastRead: (key: string) => readState[key] ?? 0,
    markRead: (key: string, secs: number) => void marked.push([key, secs]),
    hydrate: () => {},
  };
  act(() => root.render(<ReadStateContext value={value}>{service}</ReadStateContext>));
  await act(async () => vi.advanceTimersByTimeAsync(400));
}

test('read marks from phone notifications are applied at the start and whenever the app returns', async () => {
  const batches: unknown[][] = [
    [
      { room: 'h:wss://a.example|abc', ts: 5000.7 },
      { room: 't2:antennas', ts: 0 },
      { room: 'x:1', ts: 7 },
      { room: 7 },
    ],
    [{ room: 'dm:ana', ts: 8 }],
  ];
  const shell = installPhoneShell('android', {
    App: {},
    SarvikNotification: { drainReadMarkers: () => ({ markers: batches.shift() }) },
  });
  await show(<AndroidReadMarkerDrain />);
  expect(marked.splice(0)).toEqual([['wss://a.example::abc', 5000]]);
  await act(async () => shell.emit('App', 'appStateChange', { isActive: true }));
  expect(marked).toEqual([['dm:ana', 8]]);
  shell.remove();
});

test('a notification closes once all its messages have been read', async () => {
  const closed: string[] = [];
  const notifications = Object.entries({
    'h:wss://a.example|read': 5_000_500,
    'h:wss://a.example|newer': 5_001_500,
    'dm:ana': 1,
    'x:1': 1,
  }).map(([roomKey, newestMs]) => ({ data: { roomKey, newestMs }, close: () => closed.push(roomKey) }));
  const registration = {
    getNotifications: async () => [{ data: null, close: () => closed.push('') }, ...notifications],
  };
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } });
  await show(<ReadMarkerDismissal />, { 'wss://a.example::read': 5001, 'wss://a.example::newer': 5001, 'x:1': 9 });
  expect(closed).toEqual(['h:wss://a.example|read']);
});

test('a notification for an undecrypted direct message closes once a direct conversation is open', async () => {
  const close = vi.fn<() => void>();
  const notification = { data: { url: '/dm', roomKey: '', newestMs: 5 }, close };
  const registration = { getNotifications: async () => [notification] };
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } });
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  await show(<ReadMarkerDismissal />);
  expect(close).not.toHaveBeenCalled();
  onTestFinished(openRoom('dm:ana'));
  await act(async () => vi.advanceTimersByTimeAsync(0));
  expect(close).toHaveBeenCalled();
});
