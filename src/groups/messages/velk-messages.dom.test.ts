import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { NEW_GROUP, nowSecs } from '../../../test/network/groups/group-rules.ts';
import type { GroupServers } from '../../../test/network/groups/group-servers.ts';
import { memberNamed, type MemberName } from '../../../test/network/seed-members.ts';
import type { ChannelDevice } from './group-device.fixture.tsx';
import { openOn, SOON, startServers } from './group-places.fixture.ts';

const CHANNEL = 'slipway';
let servers: GroupServers;

beforeEach(async () => {
  servers = await startServers();
  const members = new Map((['alice', 'bob'] as const).map((name) => [memberNamed(name).pubkey, []]));
  servers.workspaceRules.groups.found({ ...NEW_GROUP, id: CHANNEL, tags: [['name', 'Slipway']], members });
});

const openAs = (name: MemberName): Promise<ChannelDevice> =>
  openOn(name, ({ openChannel }) => openChannel(memberNamed(name), servers.workspace.url, CHANNEL));

const textsOf = ({ screen }: ChannelDevice) => screen.timeline.map(({ content }) => content);
const shows = (device: ChannelDevice, texts: string[]) =>
  vi.waitFor(() => expect(textsOf(device)).toEqual(texts), SOON);

test('workspace members see each other’s presence, typing and messages, and change only their own', async () => {
  const [hers, his] = [await openAs('alice'), await openAs('bob')];
  const [alice, bob] = [memberNamed('alice').pubkey, memberNamed('bob').pubkey];
  await vi.waitFor(() => expect(hers.screen.presence).toEqual({ [alice]: 'online', [bob]: 'online' }), SOON);

  his.screen.publishTyping();
  his.screen.publishTyping();
  await vi.waitFor(() => expect(hers.screen.typers).toEqual([bob]), SOON);
  expect(servers.workspace.received.filter(([, event]) => (event as { kind?: number }).kind === 20_002)).toHaveLength(
    1,
  );
  const picture = ['imeta', 'url https://media.example/hull.jpg', 'content-warning'];
  await his.screen.send('The hull is wet', [picture]);
  await shows(hers, ['The hull is wet']);
  await vi.waitFor(() => expect(hers.screen.typers).toEqual([]), SOON);

  const [message] = hers.screen.timeline;
  await expect(hers.screen.edit(message!, 'The hull is gone')).rejects.toThrow('somebody else');
  // An event that the server accepts by mistake has no effect.
  const tags = [
    ['h', CHANNEL],
    ['e', message!.id],
  ];
  for (const kind of [5, 40_003]) {
    servers.workspace.add(memberNamed('alice').sign({ kind, content: 'gone', created_at: nowSecs(), tags }));
  }
  await his.screen.edit(his.screen.timeline[0]!, 'The hull is dry');
  for (const device of [hers, his]) await shows(device, ['The hull is dry']);
  expect(hers.screen.timeline[0]?.tags).toContainEqual(picture);
  await his.screen.deleteOwn(his.screen.timeline[0]!);
  for (const device of [hers, his]) await shows(device, []);
});

test('an old message shows its author’s edit, also after 300 newer edits in the channel', async () => {
  const write = (kind: number, content: string, agoSecs: number, ...tags: string[][]) =>
    memberNamed('bob').sign({ kind, content, created_at: nowSecs() - agoSecs, tags: [['h', CHANNEL], ...tags] });
  const old = write(9, 'She is to late', 9_000);
  const since = Array.from({ length: 300 }, (_, at) => write(40_003, 'x', 400 - at, ['e', `${at}`.padStart(64, '0')]));
  servers.workspace.add(old, write(40_003, 'She is too late', 8_000, ['e', old.id]), ...since);
  const hers = await openAs('alice');
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(['She is too late']), SOON);
});

test('a forum shows an old post, also after many newer replies', async () => {
  const write = (kind: number, content: string, agoSecs: number, ...tags: string[][]) =>
    memberNamed('bob').sign({ kind, content, created_at: nowSecs() - agoSecs, tags: [['h', CHANNEL], ...tags] });
  const post = write(45_001, 'Which paint?', 9_000);
  const answers = Array.from({ length: 90 }, (_, at) =>
    write(45_003, `${at}`, 900 - at, ['e', post.id, '', 'root'], ['e', post.id, '', 'reply']),
  );
  servers.workspace.add(post, ...answers);
  const hers = await openOn('alice', ({ openChannel }) =>
    openChannel(memberNamed('alice'), servers.workspace.url, CHANNEL, { isForum: true }),
  );
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(['Which paint?']), SOON);
  expect(hers.screen.replyCountFor(post.id)).toBeGreaterThan(0);
});
