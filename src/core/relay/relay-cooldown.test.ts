import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RELAY_COOLDOWNS_KEY } from '../names/storage-keys.ts';

const RELAY = 'wss://relay.example';
let stored: Map<string, string>;

beforeEach(() => {
  stored = new Map();
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The module in a page that has just been loaded. */
async function loadPage() {
  vi.resetModules();
  return import('./relay-cooldown.ts');
}

test('the third failed connect starts a cooldown, further ones extend it, and a connect ends it', async () => {
  const page = await loadPage();
  const changed = vi.fn<() => void>();
  page.onRelayCooldownChange(changed);
  page.noteRelayClosed(RELAY);
  page.noteRelayClosed(RELAY);
  expect(page.isRelayCoolingDown(RELAY)).toBe(false);
  for (const cooldownMs of [300_000, 600_000, 1_200_000, 2_400_000, 3_600_000, 3_600_000]) {
    page.noteRelayClosed(RELAY);
    vi.advanceTimersByTime(cooldownMs - 1);
    expect(page.isRelayCoolingDown(`${RELAY}/`)).toBe(true);
    vi.advanceTimersByTime(1);
    expect(page.isRelayCoolingDown(RELAY)).toBe(false);
  }
  expect(changed).toHaveBeenCalledTimes(12);
  page.noteRelayClosed(RELAY);
  page.noteRelayOpened(RELAY);
  expect(page.isRelayCoolingDown(RELAY)).toBe(false);
  expect(stored.size).toBe(0);
  for (const _ of [0, 1, 2]) page.noteRelayClosed(RELAY); // the first ends a connection that worked
  expect(page.isRelayCoolingDown(RELAY)).toBe(false);
});

test('a cooldown survives a reload, and invalid stored entries are ignored', async () => {
  const page = await loadPage();
  for (const _ of [0, 1, 2]) page.noteRelayClosed(RELAY);
  const entries = JSON.parse(stored.get(RELAY_COOLDOWNS_KEY) ?? '{}') as object;
  const until = Date.now() + 1_000;
  const strange = {
    'wss://too-long.example': { until: Date.now() + 3_600_001, failures: 3 },
    'wss://too-few.example': { until, failures: 2 },
    'wss://no-record.example': null,
  };
  stored.set(RELAY_COOLDOWNS_KEY, JSON.stringify({ ...entries, ...strange }));
  const next = await loadPage();
  expect([RELAY, ...Object.keys(strange)].map(next.isRelayCoolingDown)).toEqual([true, false, false, false]);
});
