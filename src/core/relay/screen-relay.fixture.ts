// For tests of screens as users have them: React renders by itself, and only relays can be reached.
import { onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../test/network/relay.ts';

/** Applies to one test. Can also be called in its `beforeEach`. */
export function openScreens(socketClass: new (url: string) => WebSocket = WebSocket): void {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no `act` around updates
  onTestFinished(() => void vi.unstubAllGlobals());
}

/** Like `openScreens`, with a relay that closes after the screens. */
export async function openScreenRelay(script?: RelayScript): Promise<TestRelay> {
  const relay = await startTestRelay(script);
  onTestFinished(() => relay.close());
  openScreens();
  return relay;
}
