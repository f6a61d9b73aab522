import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent } from 'nostr-tools/pure';
import { beforeEach, describe, expect, test } from 'vitest';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '../authority.ts';
import { openStreamRumor } from '../codec/open-stream-wrap.ts';
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import answers from '../known-answers.json' with { type: 'json' };
import type { Community } from '../types.ts';
import { addEditionBinding, buildControlEditionRumor } from './build-control-edition.ts';
import { openedOf } from './opened-of.ts';
import { currentControlStreamKey, heldControlStreamKeys } from './control-stream-keys.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { decodeControlEdition } from './decode-control-edition.ts';
import { boundEditionHash, editionHash } from './edition-hash.ts';
import { buildBanListEdition, buildChannelEdition, buildMetadataEdition, buildRoleV1Edition } from './kind-editions.ts';
import { clearControlEditionMemos, decodeControlEditions } from './opened-editions.ts';

const { inputs } = answers;
const communityId = hexToBytes(answers.communityIdOf);
const channelId = hexToBytes(inputs.channelId);
const owner = inputs.owner as Pubkey;
const member = inputs.member as Pubkey;
const prevHash = new Uint8Array(32).fill(0x11);
const binding = new Uint8Array(32).fill(5);

beforeEach(clearControlEditionMemos);

test('editionHash and boundEditionHash return the reference hashes', () => {
  const content = utf8ToBytes('{"name":"é"}');
  const hashes = [
    editionHash(channelId, 1, undefined, content),
    editionHash(channelId, 2, prevHash, content),
    editionHash(channelId, 2n ** 64n + 2n, prevHash, content),
    boundEditionHash(channelId, 2, prevHash, content, hexToBytes(member)),
  ];
  const second = '97bb7041024c1c9877dd19499422783d7efbf2dc58be98e4744bc87a849336c7';
  expect(hashes.map(bytesToHex)).toEqual([
    '6856618a5b0be1e139297ac52fd089672b75ab36d015fc616b29532d2ef8d6d3',
    second,
    second,
    'b309daa278922f143f184392ea58d8fad5311256f2aeec31113a308ba168de9a',
  ]);
});

describe('control editions', () => {
  const authority = { entityId: channelId, version: 3n, editionHash: prevHash };
  const fields = { version: 2, prevHash, authority, actorPubkey: member, createdAtSecs: 1_700_000_000 };
  const rumor = buildControlEditionRumor({ ...fields, vsk: '2', entityId: channelId, content: '{}', binding });
  const opened = openedOf(rumor);
  const replaced = (...tags: string[][]) => ({
    ...opened,
    tags: [...opened.tags.filter(([name]) => !tags.some((tag) => tag[0] === name)), ...tags.filter((tag) => tag[1])],
  });

  test('decode to the fields they were built with', () => {
    const { authority: cited, entityId, ...edition } = decodeControlEdition(opened);
    expect(edition).toMatchObject({
      author: member,
      vsk: '2',
      version: 2n,
      prevHash,
      binding,
      createdAt: 1_700_000_000,
    });
    expect([entityId, cited]).toEqual([channelId, parseAuthorityTag(rumor.tags)]);
  });

  test.each([
    [{ ...opened, kind: 9 }, 'bad-field', 'kind'],
    [{ ...opened, sealKind: 20013 as const }, 'bad-field', 'seal-kind'],
    [{ ...opened, tags: [...opened.tags, ['vac', '']] }, 'bad-field', 'duplicate tag: vac'],
    [replaced(['vsk']), 'missing-field', 'vsk'],
    [replaced(['eid']), 'bad-field', 'eid'],
    [replaced(['eid', 'ab']), 'bad-field', 'eid'],
    [replaced(['ev']), 'missing-field', 'ev'],
    [replaced(['ev', '0']), 'bad-field', 'ev'],
    [replaced(['ev', '01']), 'bad-field', 'ev'],
    [replaced(['ev', '-1']), 'bad-field', 'ev'],
    [replaced(['ev', '9'.repeat(30_000)]), 'bad-field', 'ev'],
    [replaced(['ep', 'ab']), 'bad-field', 'ep'],
    [replaced(['eh', '1']), 'bad-field', 'eh'],
    [replaced(['eb']), 'missing-field', 'eb'],
    [replaced(['eb', 'ab']), 'bad-field', 'eb'],
  ])('are rejected if they are invalid, without affecting others (%#)', (broken, code, message) => {
    expect(() => decodeControlEdition(broken)).toThrow(
      expect.objectContaining({ name: 'EditionError', code, message }),
    );
    // An unreadable edition doesn't affect the others.
    expect(
      decodeControlEditions([{ ...broken, rumorId: 'f'.repeat(64) as typeof opened.rumorId }, opened]),
    ).toHaveLength(1);
  });

  test('have no binding if the eh tag is missing', () => {
    const unbound = decodeControlEdition(replaced(['eh']));
    expect(unbound.binding).toBeUndefined();
    expect(unbound.selfHash).toEqual(editionHash(channelId, 2, prevHash, utf8ToBytes('{}')));
  });

  test('get the same binding from addEditionBinding as when built with it, and only one', () => {
    const unbound = buildControlEditionRumor({ ...fields, vsk: '2', entityId: channelId, content: '{}' });
    expect(addEditionBinding(unbound, binding)).toEqual(rumor);
    expect(addEditionBinding(rumor, prevHash)).toBe(rumor);
  });
});

describe('edition builders', () => {
  const fields = { version: 1, actorPubkey: owner, createdAtSecs: 1 };
  const name = 'é'.repeat(33);
  const role = {
    roleId: inputs.channelId,
    name: '',
    position: 1,
    permissions: 0n,
    scope: { kind: 'server' },
    color: 0,
  } as const;

  test.each([
    ['A name is at most 64 bytes.', () => buildMetadataEdition(communityId, { name, relays: [] }, fields)],
    [
      'This description is too long',
      () => buildMetadataEdition(communityId, { name: '', description: 'a'.repeat(10_001), relays: [] }, fields),
    ],
    ['A name is at most 64 bytes.', () => buildChannelEdition(channelId, { name, private: false }, fields)],
    ['A name is at most 64 bytes.', () => buildRoleV1Edition({ ...role, name }, fields)],
    ['role position must be an integer of 1 or greater', () => buildRoleV1Edition({ ...role, position: 0 }, fields)],
    [
      'The ban list holds at most 500 members. Unban someone first.',
      () =>
        buildBanListEdition(
          communityId,
          Array.from({ length: 501 }, () => member),
          fields,
        ),
    ],
  ])('reject invalid content: %s', (message, build) => expect(build).toThrow(message));
});

describe('control streams', () => {
  const community: Community = {
    id: communityId,
    idHex: answers.communityIdOf as CommunityId,
    owner,
    ownerSalt: hexToBytes(inputs.ownerSalt),
    root: hexToBytes(inputs.communityRoot),
    rootEpoch: 1n,
    heldRoots: [
      { epoch: 1n, key: hexToBytes(inputs.communityRoot) },
      { epoch: 0n, key: hexToBytes(inputs.controlRoot) },
    ],
    privateChannels: [],
    relays: [],
    name: '',
  };
  const controlRoot = hexToBytes(inputs.controlRoot);
  const controlPk = deriveControlSignerKey(controlRoot, communityId, 1).pk;
  const signer = {
    signEvent: async (template: EventTemplate) => finalizeEvent(template, hexToBytes(inputs.ownerSecret)),
  };

  test('of a community with a control address are writable only with its control root', async () => {
    const staff = { ...community, controlPk, controlRoot };
    const { convKey } = deriveControlStreamKey(community.root, communityId, 1);
    expect(currentControlStreamKey({ ...community, controlPk })).toEqual({ pk: controlPk, convKey, restricted: true });
    expect(() => controlWriteKey({ ...community, controlPk })).toThrow('the key that staff need');
    expect(() => controlWriteKey({ ...staff, controlRoot: community.root })).toThrow('the key that staff need');

    const rumor = buildMetadataEdition(
      communityId,
      { name: 'Harbour', relays: [] },
      { version: 1, actorPubkey: owner, createdAtSecs: 1 },
    );
    const wrap = await wrapControlEdition(rumor, controlWriteKey(staff), signer);
    expect(heldControlStreamKeys(community).map(({ pk }) => pk)).not.toContain(wrap.pubkey);
    const opened = openStreamRumor(wrap, currentControlStreamKey({ ...community, controlPk }));
    expect(decodeControlEdition(opened)).toMatchObject({ author: owner, vsk: '0', version: 1n });
  });

  test('exist for each root that the device has', () => {
    const addresses = heldControlStreamKeys(community).map(({ pk }) => pk);
    expect(addresses).toEqual(
      community.heldRoots.map(({ epoch, key }) => deriveControlStreamKey(key, communityId, epoch).pk),
    );
  });
});
