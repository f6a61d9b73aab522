// Editions are named by their author's rank and a letter: "1a" is by the higher of two managers, "0b" by the owner.
import { hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { RoleIndex } from '../roster/role-index.ts';
import type { EditionFloor } from '../types.ts';
import { chooseEditionHead, latestEditionIndex } from './choose-edition-head.ts';
import { chooseRankedHead } from './choose-ranked-head.ts';
import { idOf, keyOf } from './community.fixture.ts';
import { type EditionLink, newestFirst } from './edition-link.ts';

/** "2 0b < 0a": version 2, written by the owner, follows edition 0a. */
function linkOf(text: string): EditionLink {
  const [version = '', name = '', , previous] = text.split(' ');
  const author = keyOf(name.charAt(0));
  const hash = idOf(name.charAt(1));
  const edition = { author, version: BigInt(version), selfHash: hexToBytes(hash), rumorId: hexToBytes(hash) };
  return {
    edition: edition as unknown as EditionLink['edition'],
    author,
    version: BigInt(version),
    entity: '',
    hash,
    ...(previous && { prev: idOf(previous.charAt(1)) }),
    id: hash,
  };
}

const nameOf = (link: EditionLink | undefined) => link && `${link.author.charAt(0)}${link.hash.charAt(0)}`;

describe('edition chains', () => {
  test.each([
    [
      'of two first editions, the one with the smaller id starts the chain',
      ['1 0b', '1 0a', '2 0c < 0b'],
      undefined,
      '0a',
      true,
    ],
    ['the head is the last edition before a missing one', ['1 0a', '2 0b < 0a', '4 0d < 0c'], undefined, '0b', true],
    [
      'a rival of the floor replaces it if only the rival has a successor',
      ['3 0a', '3 0b', '4 0c < 0b'],
      '3 0a',
      '0c',
      false,
    ],
    [
      'there is no head if the floor and the predecessor of a rival are missing',
      ['3 0b', '4 0c < 0b'],
      '3 0a',
      undefined,
      true,
    ],
    ['the head follows from a successor of the missing floor', ['4 0b < 0a', '5 0c < 0b'], '3 0a', '0c', false],
    ['there is no head if all editions are older than the floor', ['1 0b', '2 0c < 0b'], '3 0a', undefined, false],
  ])('chooseEditionHead: %s', (_, editions, floorText, head, gap) => {
    const floor = floorText ? linkOf(floorText) : undefined;
    const walk = chooseEditionHead(editions.map(linkOf), floor?.version, floor?.hash);
    expect([nameOf(walk.head), walk.gap]).toEqual([head, gap]);
  });

  test('latestEditionIndex picks the highest version, and the smaller id of two equal ones', () => {
    const links = ['2 0a', '5 0c', '5 0b'].map(linkOf);
    expect([latestEditionIndex(links), latestEditionIndex(links, 6n)]).toEqual([2, undefined]);
  });
});

describe('ranked entities', () => {
  const role = (position: number) => ({
    roleId: idOf(String(position)),
    name: '',
    position,
    permissions: 1n,
    scope: { kind: 'server' as const },
    color: 0,
  });
  const roles = new RoleIndex({
    roles: [1, 2].map(role),
    grants: ['1', '2'].map((rank) => ({ member: keyOf(rank), roleIds: [idOf(rank)] })),
  });

  /** Authors with a `barred` rank may no longer write. Editions are judged at position 5. */
  function choose(editions: readonly string[], floorText?: string, { barred = '', complete = true } = {}) {
    const at = floorText ? linkOf(floorText) : undefined;
    const floor: EditionFloor | undefined = at && {
      version: at.version,
      hash: hexToBytes(at.hash),
      rumorId: at.id,
      author: at.author,
    };
    const candidates = editions.map(linkOf).sort(newestFirst);
    const { beyond, choice } = chooseRankedHead(
      { entity: '', candidates, floor, holdsFloor: candidates.some(({ id }) => id === at?.id) },
      {
        owner: keyOf('0'),
        roles,
        isRosterComplete: complete,
        mustRebase: floor !== undefined && barred.includes(floor.author?.charAt(0) ?? '-'),
        rankOf: () => 5,
        admit: ({ author }) => (barred.includes(author.charAt(0)) || author === keyOf('9') ? 'refused' : { rank: 5 }),
      },
    );
    const rebased = choice.kind === 'head' && choice.rebased;
    return [choice.kind, 'head' in choice ? nameOf(choice.head) : '', rebased && 'rebased', beyond && 'beyond']
      .filter(Boolean)
      .join(' ');
  }

  test.each([
    ['the edition by the higher rank wins', ['1 2a', '1 1b'], undefined, 'head 1b'],
    ['of two editions by equal ranks, the smaller id wins', ['1 1b', '1 1a'], undefined, 'head 1a'],
    ['an edition by an author without a role is ignored', ['1 9a'], undefined, 'nothing'],
    ['a successor of the floor becomes the head', ['1 1a', '2 1b < 1a'], '1 1a', 'head 1b'],
    ['an edition with an unknown predecessor is ignored', ['1 1a', '3 1c < 1b'], '1 1a', 'head 1a beyond'],
    ['a manager’s edition does not replace the owner’s missing floor', ['2 1b'], '2 0a', 'nothing'],
    ['an edition by the owner with a smaller id replaces the missing floor', ['2 0a'], '2 0b', 'head 0a'],
  ])('chooseRankedHead: %s', (_, editions, floor, choice) => expect(choose(editions, floor)).toBe(choice));

  test.each([
    ['the previous edition becomes the head', ['1 0a', '2 1b < 0a'], '2 1b', 'head 0a rebased'],
    ['there is no head without a previous edition', ['1 1a'], '1 1a', 'refused'],
    ['there is no head while the previous edition is missing', ['2 1b < 0a'], '2 1b', 'refused beyond'],
  ])('if the floor’s author has lost the permission, %s', (_, editions, floor, choice) => {
    expect(choose(editions, floor, { barred: '1' })).toBe(choice);
  });

  test.each([
    ['its predecessor becomes the head', ['1 0a', '2 9b < 0a'], true, 'head 0a rebased'],
    ['it stays the head while the roster is incomplete', ['1 0a', '2 9b < 0a'], false, 'carried 9b'],
    ['it stays the head while its predecessor is missing', ['2 9b < 0a'], true, 'carried 9b'],
  ])('if the floor is now refused, %s', (_, editions, complete, choice) => {
    expect(choose(editions, '2 9b', { complete })).toBe(choice);
  });
});
