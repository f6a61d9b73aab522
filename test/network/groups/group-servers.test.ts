// Tests of groups rely on these servers refusing what real ones refuse.
import { randomBytes } from '@noble/hashes/utils.js';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { claimVelkInvite, createVelkInvite, fetchVelkJoinPolicy } from '#src/groups/model/velk-invites.ts';
import { type MediaServer, startMediaServer } from '../media-server.ts';
import { closeClients, openClient } from '../plain-client.ts';
import { memberNamed, type MemberName } from '../seed-members.ts';
import { type GroupServers, startGroupServers } from './group-servers.ts';

/**
 * Started once for all tests, so what one test changes is there for the next ones. The tests that
 * write much therefore use a group or a text of their own, such as `kites`.
 */
let media: MediaServer;
let servers: GroupServers;
beforeAll(async () => {
  media = await startMediaServer();
  servers = await startGroupServers({ media });
});
// Closes the connections after each test, while the servers go on.
afterEach(closeClients);
afterAll(async () => {
  // The reverse of the start: the group servers were given the media server, so they stop before
  // it.
  await servers.close();
  await media.close();
});

const keyOf = (name: MemberName) => memberNamed(name).pubkey;
/**
 * The group's `h` tag comes first and `tags` follow. A test can thus add a second `h` tag to
 * address two groups.
 */
const write = (by: MemberName, kind: number, group: string, tags: string[][] = [], content = ''): NostrEvent =>
  memberNamed(by).sign({ kind, content, tags: [['h', group], ...tags], created_at: Math.floor(Date.now() / 1_000) });

async function enter(name: MemberName, place: 'relay' | 'workspace' = 'relay') {
  const client = await openClient(servers[place].url);
  // The relay speaks first: its `AUTH` message has the challenge that the login has to sign.
  const [, challenge] = await client.next('AUTH');
  await client.logIn(memberNamed(name).secretKey, challenge);
  return {
    ...client,
    // Signs an event as this member and returns the relay's answer: `taken`, or the reason for its
    // refusal.
    do: (...[kind, group, tags, content]: [number, string, string[][]?, string?]) =>
      client.publish(write(name, kind, group, tags, content)),
  };
}

/**
 * Takes a message from the seeded ones. If there is none, the `!` hides that from TypeScript, and
 * the test fails when it reads the `id`.
 */
const messageOf = (name: MemberName, group: string, place: 'relay' | 'workspace' = 'relay') =>
  servers[place].events.find(
    ({ kind, pubkey, tags }) => kind === 9 && pubkey === keyOf(name) && tagValues(tags, 'h')[0] === group,
  )!;

/**
 * The relay's own description of a group, which names the group in `d` and not in `h`.
 */
const stateOf = (kind: number, group: string) =>
  servers.relay.events.find((event) => event.kind === kind && tagValues(event.tags, 'd')[0] === group);

describe('the relay refuses', () => {
  // `tags` is a function because Vitest reads the table before `beforeAll` runs. At that time
  // there are no servers in which `messageOf` could look.
  type Attempt = readonly [kind: number, group: string, tags?: () => string[][]];
  test.each<[string, MemberName, Attempt, string]>([
    [
      'a message by a stranger in a restricted group',
      'tomas',
      [9, 'ladder-crew'],
      'restricted: only members can write here',
    ],
    [
      'a message by a stranger in a private group',
      'tomas',
      [9, 'spare-keys'],
      'restricted: only members can write here',
    ],
    [
      'a request to join without an invite code',
      'tomas',
      [9_021, 'ladder-crew'],
      'restricted: you need an invite code to join',
    ],
    [
      'a request to join with a wrong invite code',
      'tomas',
      [9_021, 'ladder-crew', () => [['code', 'first-rung']]],
      'restricted: this invite code does not work',
    ],
    [
      'a change of metadata by a member',
      'bob',
      [9_002, 'quayside', () => [['name', 'Mine']]],
      'restricted: only admins can do this',
    ],
    [
      'a change of roles by a member',
      'bob',
      [9_000, 'quayside', () => [['p', keyOf('bob'), 'admin']]],
      'restricted: only admins can do this',
    ],
    ['a new group by a member', 'bob', [9_007, 'bobs-own'], 'restricted: only those who run this relay can add groups'],
    ['a new group with an existing id', 'alice', [9_007, 'quayside'], 'invalid: there is another group with this id'],
    [
      'a moderator’s deletion by a member',
      'bob',
      [9_005, 'quayside', () => [['e', messageOf('greta', 'quayside').id]]],
      'restricted: only admins can do this',
    ],
    [
      'a deletion of another member’s message',
      'bob',
      [5, 'quayside', () => [['e', messageOf('greta', 'quayside').id]]],
      'restricted: this was written by somebody else',
    ],
    [
      'a deletion by an admin of another group',
      'greta',
      [9_005, 'tide-tables', () => [['e', messageOf('owner', 'spare-keys').id]]],
      'restricted: that is not in this group',
    ],
    [
      'the removal of an admin by a moderator',
      'greta',
      [9_001, 'quayside', () => [['p', keyOf('alice')]]],
      'restricted: only admins can remove a moderator or an admin',
    ],
    [
      'group metadata signed by an admin instead of the relay',
      'alice',
      [39_000, 'quayside', () => [['d', 'quayside']]],
      'blocked: only this relay says that',
    ],
    [
      'a message for two groups',
      'bob',
      [9, 'quayside', () => [['h', 'ladder-crew']]],
      'invalid: a message belongs to one group',
    ],
  ])('%s', async (_, who, [kind, group, tags], reason) => {
    const somebody = await enter(who);
    expect(await somebody.do(kind, group, tags?.())).toBe(reason);
  });

  // The relay can refuse a request as a whole or leave out single events. This tries both: filters
  // that name the group, and a live subscription and a search that don't.
  test('to return messages of a private group to others, in any kind of request', async () => {
    // This client doesn't log in, so it is asked to, while Tomas, who is logged in but no member,
    // is refused for good.
    const guest = await openClient(servers.relay.url);
    guest.send('REQ', 'r', { '#h': ['spare-keys'] });
    expect((await guest.next('CLOSED', 'r'))[2]).toBe('auth-required: only members read this');
    const tomas = await enter('tomas');
    expect(await tomas.read({ '#h': ['spare-keys'] })).toBe('restricted: only members read this');
    // Names no group, so the relay accepts it. Whether the new messages reach Tomas is then
    // decided for each event.
    tomas.send('REQ', 'live', { kinds: [9] });
    const bob = await enter('bob');
    expect(await bob.do(9, 'spare-keys', [], 'hush')).toBe('taken');
    // Tomas may read this one. It shows that he receives messages at all, without which the last
    // check would prove nothing.
    expect(await bob.do(9, 'quayside', [], 'hello')).toBe('taken');
    // Shows that a member finds the message by a search, so its absence for Tomas is due to the
    // rules and not to the search.
    expect(await bob.read({ '#h': ['spare-keys'], search: 'hush' })).toHaveLength(1);
    // Both messages were taken before this request, so a leaked one has had its chance to arrive
    // when the answer is there.
    await tomas.read({ kinds: [9], search: 'hello' });
    expect(tomas.texts.join()).toContain('hello');
    // `texts` has all that the client received, whichever request it came by, so one look covers
    // them all.
    expect(tomas.texts.join()).not.toMatch(/hush|Boathouse: Greta/);
  });
});

test('an admin can create a group, invite a user, delete messages, remove the user and end the group', async () => {
  const [alice, tomas] = [await enter('alice'), await enter('tomas')];
  await alice.do(9_007, 'kites');
  // One request with all tags, because an edit replaces the metadata. A second one with just a
  // mark would remove the name.
  await alice.do(9_002, 'kites', [['name', 'Kites'], ['closed'], ['restricted'], ['private']]);
  await alice.do(9_009, 'kites', [['code', 'long-string']]);
  // The group is closed and private. The code gets Tomas past both: the request isn't refused, and
  // he doesn't wait for an admin.
  expect(await tomas.do(9_021, 'kites', [['code', 'long-string']])).toBe('taken');
  expect(stateOf(39_000, 'kites')?.tags).toContainEqual(['name', 'Kites']);
  // The founder comes first, because members are listed in the order in which they were added.
  expect(tagValues(stateOf(39_002, 'kites')!.tags, 'p')).toEqual([keyOf('alice'), keyOf('tomas')]);
  // Asks for nothing but the two kinds about membership, so the relay answers it even after Tomas
  // has been removed.
  const membership = { kinds: [9_000, 9_001], '#h': ['kites'], '#p': [keyOf('tomas')] };
  expect(await tomas.read(membership)).toMatchObject([{ kind: 9_000 }]);
  // Tomas is a member by now, but the event with the invite code is shown only to its author and
  // to staff.
  expect(await tomas.read({ kinds: [9_009], '#h': ['kites'] }), 'the code of others').toEqual([]);

  // Signed once and kept, so that the very same event, with the same id, can be sent again after
  // its deletion.
  const rude = write('tomas', 9, 'kites', [], 'Kites are for children');
  await tomas.publish(rude);
  await alice.do(9_005, 'kites', [['e', rude.id]]);
  expect(await tomas.publish(rude), 'what was deleted').toBe('blocked: deleted');
  await alice.do(9_001, 'kites', [['p', keyOf('tomas')]]);
  expect(await tomas.do(9, 'kites')).toBe('restricted: only members can write here');
  // The newest event comes first. Joining and removal can fall into the same second, so this also
  // depends on the relay giving the removal a later time.
  expect((await tomas.read(membership))[0]).toMatchObject({ kind: 9_001 });

  await alice.do(9_008, 'kites');
  // Looks for the id in the second place of any tag, which finds the relay's own events by `d` and
  // the others by `h`. The request to end the group is all that may remain.
  expect(servers.relay.events.filter(({ tags }) => tags.some(([, value]) => value === 'kites'))).toMatchObject([
    { kind: 9_008 },
  ]);
});

describe('the workspace', () => {
  test('rejects users who are not members, and events signed by another user', async () => {
    const tomas = await enter('tomas', 'workspace');
    // Unlike the relay, the workspace refuses outsiders any request, even for the metadata of
    // groups.
    expect(await tomas.read({ kinds: [39_000] })).toBe('restricted: you are not a member of this workspace');
    expect(await tomas.do(9, 'general')).toBe('restricted: you are not a member of this workspace');
    // The event has a valid signature by Bob, who is a member. It is refused because the
    // connection is logged in as Tomas.
    expect(await tomas.publish(write('bob', 9, 'general'))).toBe('restricted: you are logged in as somebody else');
  });

  test('lets no member or admin edit messages of others', async () => {
    const bob = await enter('bob', 'workspace');
    // The same message by Greta serves for both attempts: Bob tries as a member, Sven as an admin.
    const target = [['e', messageOf('greta', 'general', 'workspace').id]];
    expect(await bob.do(40_003, 'general', target, 'I like wobbling')).toBe(
      'restricted: this was written by somebody else',
    );
    expect(await bob.do(9, 'winter-storage')).toBe('restricted: this channel is archived');
    const sven = await enter('sven', 'workspace');
    expect(await sven.do(40_003, 'general', target, 'an admin')).toBe('restricted: this was written by somebody else');
  });

  test('creates one direct conversation for two members, which others can’t read', async () => {
    const [ines, owner] = [await enter('ines', 'workspace'), await enter('owner', 'workspace')];
    // The conversation doesn't exist yet, so the group's id is empty, and the `p` tag says with
    // whom Ines wants to talk.
    const ask = () => ines.do(41_010, '', [['p', keyOf('lin')]]);
    const mine = { kinds: [39_000], '#p': [keyOf('lin')] };
    await ask();
    // Asks again on purpose: the second request must lead to the existing conversation, which the
    // check that `others` is empty shows.
    await ask();
    const [conversation, ...others] = (await ines.read(mine)) as NostrEvent[];
    expect(others).toEqual([]);
    // Two `p` tags, one for each of the two, and one `hidden` mark.
    expect(conversation?.tags.filter(([name]) => name === 'p' || name === 'hidden')).toHaveLength(3);
    const [id = ''] = tagValues(conversation!.tags, 'd');
    await ines.do(9, id, [], 'between us');
    // The owner runs the workspace and is still an outsider here. A search that names no group
    // just finds nothing, while a request that names the conversation is refused.
    expect(await owner.read({ kinds: [9], search: 'between us' })).toEqual([]);
    expect(await owner.read({ '#h': [id] })).toBe('restricted: only members read this');
  });

  test('serves its media to members only', async () => {
    // Takes the address of a file from a seeded message, as a client would.
    const message = servers.workspace.events.find(({ content }) => content.includes('/media/'));
    const url = /http\S+/.exec(message!.content)![0];
    const ask = async (name: MemberName) => {
      const tags = [
        ['t', 'get'],
        ['server', new URL(url).host],
        ['expiration', String(Math.floor(Date.now() / 1_000) + 60)],
      ];
      // The `expiration` tag lies a minute ahead, while `created_at` is long past. Bob's 200 shows
      // that such a proof is accepted.
      const proof = memberNamed(name).sign({ kind: 24_242, tags, content: '', created_at: 1 });
      const Authorization = `Nostr ${btoa(JSON.stringify(proof))}`;
      return (await fetch(url, { headers: { Authorization } })).status;
    };
    // Bob is a member. Tomas proves who he is but isn't one, hence 403, and a request without a
    // proof gets 401.
    expect([await ask('bob'), await ask('tomas'), (await fetch(url)).status]).toEqual([200, 403, 401]);
  });

  test('lets users join by an invite only after they accept its terms', async () => {
    // Replaces just the first `ws`, so `wss` would become `https`.
    const origin = servers.workspace.url.replace('ws', 'http');
    // A random key, so that it belongs to nobody in the seeded workspace.
    const newcomer = new SecretKeySigner(randomBytes(32));
    const code = await createVelkInvite(new SecretKeySigner(memberNamed('bob').secretKey), servers.workspace.url);
    await expect(createVelkInvite(newcomer, servers.workspace.url)).rejects.toThrow('Only members');
    const policy = await fetchVelkJoinPolicy(origin);
    // The refusal must not use up the code, because the same one has to work below.
    await expect(claimVelkInvite(newcomer, { origin, code })).rejects.toThrow('agree to the terms');
    await expect(claimVelkInvite(newcomer, { origin, code: 'guessed' })).rejects.toThrow('no longer works');
    await claimVelkInvite(newcomer, { origin, code }, { policy, ageConfirmed: true });
    const pubkey = await newcomer.getPublicKey();
    expect(servers.workspaceRules.groups.groups.get('general')?.members.has(pubkey)).toBe(true);
    // Joining the workspace opens `general` but not each of its channels.
    expect(servers.workspaceRules.groups.groups.get('petty-cash')?.members.has(pubkey)).toBe(false);
  });
});
