import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { onAnswersRefuted } from '#src/core/relay/relay-logins.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { openOwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { loadStoredGuestbook } from './guestbook-rumors-query.ts';
import { walkGuestbook } from './walk-guestbook.ts';

test('walkGuestbook reads the relays again if one of them has hidden members before it asked for a login', async () => {
  const { close, community, pool, relays } = await openOwnerDevice(newMember().pubkey);
  onTestFinished(close);
  const { pubkey, sk } = newMember();
  const join = buildJoinRumor(pubkey, Date.now());
  relays[0].add(await wrapGuestbookRumor(join, currentGuestbookStreamKey(community), new SecretKeySigner(sk)));
  relays[0].script({ login: 'streams', asksAfterMs: 600 });
  let isRefuted = false;
  onTestFinished(onAnswersRefuted(() => (isRefuted = true)));
  expect(await walkGuestbook(pool, community)).toBe(true);
  expect(await loadStoredGuestbook(community)).toEqual([]);
  await expect.poll(() => isRefuted).toBe(true);
  expect(await walkGuestbook(pool, community)).toBe(true);
  expect(await loadStoredGuestbook(community)).toMatchObject([{ author: pubkey }]);
});
