import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  edition,
  newestOn,
  startAccountNetwork,
  type AccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { setSovraBadgeVisible, setSovraMembership } from './change-membership.ts';
import { publishMembership, type MembershipChange } from './publish-membership.ts';

const OLD = 'https://pictures.example/old.png';
const NEW = 'https://pictures.example/new.png';
const BANNER = 'https://pictures.example/banner.png';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const join: MembershipChange['edit'] = (content) => setSovraMembership(content, { since: 5, name: 'gold' });
const publish = async (change: MembershipChange) => publishMembership(await network.openDevice(), change, () => {});

test('publishMembership changes only the membership and the avatar of the newest profile', async () => {
  const profile = { name: 'Ana', picture: OLD, banner: BANNER, other: { kept: true } };
  const tags = [
    ['imeta', `url ${OLD}`],
    ['imeta', `url ${BANNER}`],
    ['i', 'site:ana', 'proof'],
  ];
  network.relays[0].add(edition({ kind: 0, content: JSON.stringify(profile), tags }));
  network.relays[1].add(edition({ kind: 0, created_at: 900, content: '{"name":"A"}' }));
  await publish({ edit: join, picture: { url: NEW, imeta: ['imeta', `url ${NEW}`, 'm image/png'] } });

  const published = newestOn(network.relays, 0);
  expect(JSON.parse(published?.content ?? '')).toEqual({
    ...profile,
    picture: NEW,
    sarvik_sovra: { since: 5, name: 'gold' },
  });
  expect(published?.tags).toEqual(expect.arrayContaining([tags[1], tags[2], ['imeta', `url ${NEW}`, 'm image/png']]));
  expect(published?.tags).not.toContainEqual(tags[0]);
});

test.each([
  ['there is no profile', undefined, join, "Couldn't load your profile"],
  ['the profile is an array', '[]', join, "couldn't be read"],
  ['the profile is not JSON', 'Ana', join, "couldn't be read"],
  [
    'the membership was cancelled on another device',
    '{"name":"Ana"}',
    (content) => setSovraBadgeVisible(content, false),
    'cancelled',
  ],
] satisfies [string, string | undefined, MembershipChange['edit'], string][])(
  'publishMembership rejects and keeps the profile if %s',
  async (_, content, edit, reason) => {
    if (content !== undefined) network.relays[0].add(edition({ kind: 0, content }));
    await expect(publish({ edit })).rejects.toThrow(reason);
    expect(newestOn(network.relays, 0)?.content).toBe(content);
  },
);

test('publishMembership rejects if no relay answers', async () => {
  for (const relay of network.relays) relay.script({ silent: true });
  await expect(publish({ edit: join })).rejects.toThrow('None of your relays');
});
