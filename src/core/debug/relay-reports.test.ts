import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { logRelayOpen, logRelayReq } from './relay-log.ts';
import { printNostrReport, printRelayReport, resetNostrReport } from './relay-reports.ts';

let flag: string | null;
const lines: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', { getItem: () => flag });
  const print = (...parts: unknown[]) => void lines.push(parts.map(String).join(''));
  for (const method of ['log', 'groupCollapsed', 'groupEnd', 'table'] as const) {
    vi.spyOn(console, method).mockImplementation(print);
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('requests are logged while the flag is set, and duplicates and missing relays are marked', async () => {
  const request = () => logRelayReq(['b', 'a'], [{ kinds: [1], limit: 2 }], 'pool');
  flag = null;
  request();
  flag = '1';
  request(); // the switch is read once a second
  expect(lines).toEqual([]);
  vi.advanceTimersByTime(1_000);
  request();
  logRelayReq(['a', 'b'], [{ limit: 2, kinds: [1] }], 'pool');
  logRelayReq([], [{}], 'search');
  logRelayOpen('wss://relay.example');
  await vi.dynamicImportSettled();
  const text = lines.join('\n');
  expect(text).toContain('[nostr REQ #1] pool → 2 relay(s)  ');
  expect(text).toContain('[nostr REQ #2] pool → 2 relay(s)  ');
  expect(text).toContain(' — ⟳x2 DUPLICATE');
  expect(text).toContain(' — ⚠ 0 RELAYS (dead query)');
  expect(text).toContain('[nostr OPEN #1] wss://relay.example');
  lines.length = 0;
  printNostrReport();
  printRelayReport();
  expect(lines).toContain(
    '[nostr report] 3 REQ(s) · 1 query shape(s) repeated (1 redundant re-fires) · 1 zero-relay query(s)',
  );
  expect(lines).toContain('[relay report] 1 relay connection(s) opened');
  resetNostrReport();
  printNostrReport();
  expect(lines.at(-1)).toBe('[nostr report] no REQs recorded yet');
});
