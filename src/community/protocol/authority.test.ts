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

test('parseAuthorityTag reads what authorityTag wrote, and returns undefined for a malformed tag', () => {
  const tag = authorityTag(citation);
  expect(parseAuthorityTag([['vac', 'x'], tag.map((value, i) => (i === 0 ? value : value.toUpperCase()))])).toEqual(
    citation,
  );
  expect(parseAuthorityTag([tag.with(2, '03')])).toBeUndefined();
  expect(parseAuthorityTag([tag.with(1, 'ab')])).toBeUndefined();
  expect(parseAuthorityTag([])).toBeUndefined();
});

test.each([
  ['accepts the owner without a citation', owner, undefined, 3n, true],
  ['rejects a member without a citation', member, undefined, 3n, false],
  ['accepts the known version', member, citation, 3n, true],
  ['rejects another edition of the known version', member, { ...citation, editionHash: otherHash }, 3n, false],
  ['accepts a version that has a successor', member, { ...citation, editionHash: otherHash }, 4n, true],
  ['rejects a version that the device has not received', member, citation, 2n, false],
  ['rejects a citation of another member’s grant', other, citation, 3n, false],
])('citesCurrentGrant %s', (_, author, authority, version, current) => {
  const heads = new Map([[bytesToHex(entityId), { version, hash }]]);
  expect(citesCurrentGrant({ heads, ownerHex: owner }, communityId, author, authority)).toBe(current);
});
