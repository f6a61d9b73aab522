import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorityTag, citesCurrentGrant, parseAuthorityTag } from './authority.ts';
import { grantEntityId } from './keys/entity-ids.ts';
import { parseHex32 } from './keys/key-info.ts';

const communityId = new Uint8Array(32).fill(7);
const [owner, member, other] = ['a', 'b', 'c'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, Pubkey, Pubkey];
const [hash, otherHash] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
const entityId = grantEntityId(communityId, parseHex32(member));
const citation = { entityId, version: 3n, editionHash: hash };

test('a citation comes back from its tag, and a malformed one is none', () => {
  const tag = authorityTag(citation);
  expect(parseAuthorityTag([['vac', 'x'], tag.map((value, i) => (i === 0 ? value : value.toUpperCase()))])).toEqual(
    citation,
  );
  expect(parseAuthorityTag([tag.with(2, '03')])).toBeUndefined();
  expect(parseAuthorityTag([tag.with(1, 'ab')])).toBeUndefined();
  expect(parseAuthorityTag([])).toBeUndefined();
});

test.each([
  ['the owner, without citation', owner, undefined, 3n, true],
  ['a member without citation', member, undefined, 3n, false],
  ['the known version', member, citation, 3n, true],
  ['another edition of that version', member, { ...citation, editionHash: otherHash }, 3n, false],
  ['a version that has a successor', member, { ...citation, editionHash: otherHash }, 4n, true],
  ['a version nobody has seen', member, citation, 2n, false],
  ["somebody else's grant", other, citation, 3n, false],
])('citesCurrentGrant: %s', (_, author, authority, version, current) => {
  const heads = new Map([[bytesToHex(entityId), { version, hash }]]);
  expect(citesCurrentGrant({ heads, ownerHex: owner }, communityId, author, authority)).toBe(current);
});
