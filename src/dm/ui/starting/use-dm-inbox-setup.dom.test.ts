import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { openDevice } from '../../conversation/dm-device.fixture.tsx';
import { Person } from '../../person.fixture.ts';
import { useDmInboxSetup } from './use-dm-inbox-setup.ts';

const SOON = { interval: 20, timeout: 5_000 };

test('an account that nobody else can reach says where it receives, and is not asked again', async () => {
  const relay = await startTestRelay();
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  const device = openDevice({ person: new Person(), relays: [relay.url] }, useDmInboxSetup);
  await vi.waitFor(() => expect(device.screen.isMissing).toBe(true), SOON);

  expect(await device.screen.publish()).toContain(relay.url);
  expect(relay.events.find(({ kind }) => kind === 10_050)?.tags).toContainEqual(['relay', relay.url]);
  await vi.waitFor(() => expect(device.screen).toMatchObject({ isMissing: false, isPublishing: false }), SOON);
  device.close();
  vi.unstubAllGlobals();
  await relay.close();
});
