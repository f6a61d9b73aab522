// For tests of screens as people have them: they draw by themselves, and reach relays and nothing else.
import { onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../test/network/relay.ts';

/** For one test, also from what runs before each. */
export function openScreens(socketClass: new (url: string) => WebSocket = WebSocket): void {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  onTestFinished(() => void vi.unstubAllGlobals());
}

/** The same with a relay, which closes after the screens. */
export async function openScreenRelay(script?: RelayScript): Promise<TestRelay> {
  const relay = await startTestRelay(script);
  onTestFinished(() => relay.close());
  openScreens();
  return relay;
}
