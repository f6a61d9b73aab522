import { expect, test } from 'vitest';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { gatherWirePlanes } from './gather-wire-planes.ts';

test.each([
  ['follows rivals of the current root if another organiser has founded it', false],
  ['follows no rivals of the current root if the owner has founded it', true],
])('gatherWirePlanes %s', (_, isByOwner) => {
  const [owner, organiser] = [newMember().pubkey, newMember().pubkey];
  const { community } = freshCommunity('Harbour', owner, ['wss://relay.example']);
  const root = { epoch: 1n as Epoch, key: new Uint8Array(32).fill(1), refounder: isByOwner ? owner : organiser };
  const planes = gatherWirePlanes([withNewRoot(community, root, 1_000)]);
  const heard = planes.flatMap(({ groups, plane }) => (plane === 'rekey' ? groups.map(({ pk }) => pk) : []));
  const rivals = deriveBaseRekeyPseudonymKey(community.root, community.id, 1n).pk;
  expect(heard.includes(rivals)).toBe(!isByOwner);
});
