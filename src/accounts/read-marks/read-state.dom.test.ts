import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { DeviceReadState } from './read-state.ts';

const ME = 'a'.repeat(64) as Pubkey;
const NOW_SECS = 1_000_000;

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers({ now: NOW_SECS * 1000 });
});

test.each([
  ['forward', 200, 200],
  ['never back', 50, 100],
  ['at most a minute ahead of the clock', NOW_SECS + 120, NOW_SECS + 60],
])('DeviceReadState.merge moves a read mark %s', (_, secs, until) => {
  const state = new DeviceReadState(ME);
  state.merge({ room: 100 });
  state.merge({ room: secs });
  expect(state.read()).toEqual({ room: until });
  expect(new DeviceReadState(ME).read()).toEqual({ room: until });
});

test('the read marks of two tabs are merged', () => {
  const [one, other] = [new DeviceReadState(ME), new DeviceReadState(ME)];
  const onChange = vi.fn<() => void>();
  onTestFinished(other.subscribe(onChange));
  one.merge({ a: 1 });
  window.dispatchEvent(new StorageEvent('storage', { key: `ostrel:read-state:${ME}` }));
  expect([other.read(), onChange.mock.calls.length]).toEqual([{ a: 1 }, 1]);
  one.merge({ b: 2 });
  other.merge({ c: 3 });
  expect(new DeviceReadState(ME).read()).toEqual({ a: 1, b: 2, c: 3 });
});

test('read marks survive a clock that is behind when the page opens', () => {
  onTestFinished(resetClockOffset);
  new DeviceReadState(ME).merge({ yesterday: 100, lately: NOW_SECS });
  vi.setSystemTime((NOW_SECS - 3_600) * 1000);
  const state = new DeviceReadState(ME);
  onTestFinished(state.subscribe(() => {}));
  state.merge({ yesterday: 200 });
  setClockOffset(3_600_000);
  expect(state.read()).toEqual({ yesterday: 200, lately: NOW_SECS });
});

test('a damaged read state keeps its valid entries', () => {
  localStorage.setItem(`ostrel:read-state:${ME}`, '{"a":1,"b":"2","c":null}');
  expect(new DeviceReadState(ME).read()).toEqual({ a: 1 });
});
