import { expect, test } from 'vitest';
import { HevcSessionGate } from './hevc-session-gate.ts';

test('late reports of an earlier session never end the current one', () => {
  const gate = new HevcSessionGate();
  const report = (state: string, sessionId?: string) =>
    gate.accept({ state, sessionId, active: state === 'starting' || state === 'published' }, true);

  expect(report('stopped', 'a')).toBe(false); // a session that was never started here
  expect(report('starting', 'a')).toBe(true); // the shell reports the session before the call that starts it returns
  expect(gate.bind('a')).toBe(true);
  expect(gate.bind('b')).toBe(false);
  expect([report('published', 'b'), report('published'), report('stopped')]).toEqual([false, false, false]);

  gate.retireCurrent();
  expect(gate.bind('a')).toBe(false);
  expect(report('starting', 'b')).toBe(true);
  expect([report('error', 'a'), report('error', 'b')]).toEqual([false, true]);
});

test('without a share, only reports without a session are accepted', () => {
  const gate = new HevcSessionGate();
  expect(gate.accept({ state: 'idle', active: false }, false)).toBe(true);
  expect(gate.accept({ state: 'published', active: true, sessionId: 'a' }, false)).toBe(false);
});
