import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { getEventStore } from '#src/core/store/event-store.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { type NotifyCandidate, onNotifyCandidates } from '#src/core/wire/notify-candidates.ts';
import { routeWireEvents } from '#src/core/wire/router.ts';
import { Person } from '../person.fixture.ts';
import { watchLegacyMessages } from './watch-legacy-messages.ts';

test('watchLegacyMessages reports a new message from another user once', async () => {
  const [me, ana] = [new Person(), new Person()];
  const heard: NotifyCandidate[] = [];
  const scopes: string[] = [];
  const releases = [
    watchLegacyMessages(me.pubkey, getEventStore()),
    onNotifyCandidates((candidates) => heard.push(...candidates)),
    subscribeWireScopes((changed) => scopes.push(...changed)),
  ];
  const messages = [await ana.legacyDm(me, 'psst'), await me.legacyDm(ana, 'yes?')];
  for (let relay = 0; relay < 2; relay++) await routeWireEvents(getEventStore(), messages, { live: true });
  expect(heard).toMatchObject([{ plane: 'dm', author: ana.pubkey, roomKey: `dm:${ana.pubkey}`, mention: true }]);
  expect(heard[0]?.body).toBeUndefined();
  await expect.poll(() => scopes).toContain(`dm-thread:${ana.pubkey}`);
  for (const release of releases) release();
});
