import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { openDevice } from '../../conversation/dm-device.fixture.tsx';
import { Person } from '../../person.fixture.ts';
import { useDmInboxSetup } from './use-dm-inbox-setup.ts';

const SOON = { interval: 20, timeout: 5_000 };

test('an account without an inbox relay list can publish one, and is not asked again', async () => {
  const relay = await openScreenRelay();
  const device = openDevice({ person: new Person(), relays: [relay.url] }, useDmInboxSetup);
  await vi.waitFor(() => expect(device.screen.isMissing).toBe(true), SOON);

  expect(await device.screen.publish()).toContain(relay.url);
  expect(relay.events.find(({ kind }) => kind === 10_050)?.tags).toContainEqual(['relay', relay.url]);
  await vi.waitFor(() => expect(device.screen).toMatchObject({ isMissing: false, isPublishing: false }), SOON);
  device.close();
});
