import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { getEventStore } from '#src/core/store/event-store.ts';
import { findProfiles } from './find-profiles.ts';

test('findProfiles adds a suffix to a name that another user has too', async () => {
  const store = await getEventStore();
  const [alice, other] = [generateSecretKey(), generateSecretKey()];
  for (const secretKey of [alice, other]) {
    const content = JSON.stringify({ name: 'Alice' });
    await store.event(finalizeEvent({ kind: 0, tags: [], content, created_at: 1 }, secretKey));
  }
  const pubkey = getPublicKey(other);
  const found = await findProfiles([pubkey], { mediaPolicy: { proxy: '' }, profileRelays: [] });
  expect(found.get(pubkey)?.name).toBe(`Alice#${pubkey.slice(-4)}`);
});
