import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildNicknameRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { openOwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { findNicknameToCarry } from './own-nickname.ts';

test('findNicknameToCarry finds a nickname under earlier keys that the device has never loaded', async () => {
  const [owner, ann] = [newMember(), newMember()];
  const { close, community: before, pool, relays } = await openOwnerDevice(owner.pubkey);
  onTestFinished(close);
  const ms = Date.now() - 5_000;
  const rumor = buildNicknameRumor(ann.pubkey, ann.pubkey, 'Annie', ms);
  relays[0].add(await wrapGuestbookRumor(rumor, currentGuestbookStreamKey(before), new SecretKeySigner(ann.sk)));
  const root = { epoch: 1n, key: randomKey32(), refounder: owner.pubkey };
  const community = withNewRoot(before, root, Math.floor(Date.now() / 1_000));
  const state = controlStateWith({ ownerHex: owner.pubkey });
  expect(await findNicknameToCarry(pool, community, ann.pubkey, state, new Map())).toEqual({ nick: 'Annie', ms });
});
