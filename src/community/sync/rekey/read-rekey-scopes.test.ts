import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { clearStreamAuthState } from '#src/core/relay/stream-auth.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildRekeyRumors } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '../channel.fixture.ts';
import { openOwnerDevice } from '../control/owner-device.fixture.ts';
import { readRekeyScopes } from './read-rekey-scopes.ts';

test('an interrupted read starts over if the relay had refused the login of a stream with new keys', async () => {
  onTestFinished(resetClockOffset);
  const owner = newMember();
  const { close, community, pool, relays } = await openOwnerDevice(owner.pubkey);
  onTestFinished(close);
  const { id, root } = community;
  const keys = [1n, 2n].map((epoch) => deriveBaseRekeyPseudonymKey(root, id, epoch));
  const announce = async (at: number, minutesAgo: number) => {
    setClockOffset(-minutesAgo * 60_000);
    const step = {
      scopeHex: ROOT_SCOPE_HEX,
      newEpoch: BigInt(at + 1),
      prevEpoch: BigInt(at),
      prevCommit: 'a'.repeat(64),
    };
    const [rumor] = buildRekeyRumors(owner.pubkey, step, [], nowMs());
    const seal = await sealStreamRumor(rumor!, ENCRYPTED_SEAL_KIND, keys[at]!, new SecretKeySigner(owner.sk));
    relays[0].add(await wrapStreamSeal(seal, keys[at]!, nowSeconds()));
  };
  for (let minutes = 20; minutes < 80; minutes++) await announce(0, minutes);
  await announce(1, 10);
  setClockOffset(0);

  const read = () =>
    readRekeyScopes(pool, { ...community, relays: [relays[0].url] }, [{ cursorAt: (relay) => `new ${relay}`, keys }]);
  relays[0].script({
    login: 'streams',
    refuseLogins: ({ pubkey }) => (pubkey === keys[1]!.pk ? 'error: busy' : undefined),
    closeRequests: (filters) => (filters.some(({ until }) => until) ? 'error: busy' : undefined),
  });
  expect((await read()).rows.length).toBeGreaterThan(0);
  clearStreamAuthState();
  relays[0].script({ refuseLogins: undefined, closeRequests: undefined });
  relays[0].cut();
  const { rows } = await read();
  expect(rows.map(({ createdAt }) => nowSeconds() - createdAt < 900)).toContain(true);
});
