import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';

test('the owner can read a channel that a moderator has made private', async () => {
  const { close, deviceOf, general } = await openKeyCommunity();
  const [owner, mod] = [await deviceOf('owner'), await deviceOf('mod')];
  // Imported late, because the module uses the device created last.
  const { privatiseChannel } = await import('./privatise-channel.ts');
  await mod.state();
  await privatiseChannel({ ...mod.access, community: mod.community }, { channelIdHex: general });
  await mod.say(general, 'among us');
  await owner.collectKeys();
  expect(await owner.read(general)).toEqual(['among us']);
  await close();
});
