import { expect, test, vi } from 'vitest';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { signalAfter, signalOfAny } from './abort-signals.ts';
import { keepStorage } from './page-services.ts';
import { startAll } from './program-services.ts';

test('startAll continues after a failed service, and stops the services in reverse order', () => {
  const log: string[] = [];
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {});
  const service = (name: string) => () => {
    log.push(name);
    return () => void log.push(`-${name}`);
  };
  const broken = () => {
    throw new Error('broken');
  };
  startAll([service('first'), broken, () => {}, service('last')])();
  expect(log).toEqual(['first', 'last', '-last', '-first']);
  expect(failure).toHaveBeenCalledOnce();
  failure.mockRestore();
});

test('keepStorage requests persistent storage only once a user is signed in', async () => {
  const persist = vi.fn<() => Promise<boolean>>(async () => true);
  vi.stubGlobal('navigator', { storage: { persist, persisted: async () => false } });
  const release = keepStorage();
  await Promise.resolve();
  expect(persist).not.toHaveBeenCalled();
  setActivePubkey('a'.repeat(64) as Pubkey);
  await vi.waitFor(() => expect(persist).toHaveBeenCalledOnce());
  release?.();
  vi.unstubAllGlobals();
});

test('signalOfAny and signalAfter abort with the reason of the first signal or a time-out', async () => {
  const [first, second] = [new AbortController(), new AbortController()];
  const any = signalOfAny([first.signal, second.signal]);
  expect(any.aborted).toBe(false);
  second.abort('enough');
  first.abort('late');
  expect([any.reason, signalOfAny([new AbortController().signal, any]).reason]).toEqual(['enough', 'enough']);
  const late = signalAfter(1);
  await vi.waitFor(() => expect(late.reason).toMatchObject({ name: 'TimeoutError', message: 'signal timed out' }));
});
