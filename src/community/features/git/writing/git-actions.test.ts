import 'fake-indexeddb/auto';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { parseGitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { startTestRelay, type TestRelay } from '../../../../../test/network/relay.ts';
import { commentOnTicket, editTicketComment, type GitWriter } from './git-actions.ts';

let relays: [TestRelay, TestRelay];
let pool: RoutedRelayPool;
let writer: GitWriter;

const signer = new SecretKeySigner(generateSecretKey());
const ticketEvent = {
  id: 'c'.repeat(64),
  pubkey: 'b'.repeat(64),
  kind: 1621,
  created_at: 1,
  content: '',
  tags: [['a', `30617:${'b'.repeat(64)}:boats`]],
};
const ticket = parseGitWorkItem(ticketEvent)!;

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  writer = {
    nostr: pool,
    eventStore: getEventStore(),
    user: { method: 'nsec', pubkey: (await signer.getPublicKey()) as Pubkey, signer },
    relays: relays.map(({ url }) => url as RelayUrl),
  };
});
afterEach(async () => {
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

test('a comment is queued for all relays if none accepts it, and not queued if one does', async () => {
  for (const relay of relays) relay.script({ refuseEvents: 'error: full' });
  await commentOnTicket(writer, ticket, 'Waits', []);
  expect(await listOutbox()).toMatchObject([{ event: { content: 'Waits' }, relays: writer.relays }]);

  relays[1].script();
  await commentOnTicket(writer, ticket, 'Arrives', []);
  expect(relays[1].events).toMatchObject([{ content: 'Arrives' }]);
  expect(await listOutbox()).toHaveLength(1);
});

test('an edited comment keeps its date, and the imeta tags of files still in its text', async () => {
  const media = ['one', 'two'].map((name) => ['imeta', `url https://a.example/${name}`]);
  await commentOnTicket(writer, ticket, 'https://a.example/one https://a.example/two', media);
  const [comment] = relays[0].events;
  await editTicketComment(writer, ticket, comment!, comment!.content);
  expect(relays[0].events).toEqual([comment]);

  await editTicketComment(writer, ticket, comment!, 'Only https://a.example/two');
  const left = relays[0].events.filter(({ kind }) => kind === 1111);
  expect(left).toMatchObject([{ content: 'Only https://a.example/two', created_at: comment!.created_at }]);
  expect(left[0]!.tags.filter(([name]) => name === 'imeta')).toEqual([media[1]]);
});

test('a comment can be edited back to its first text', async () => {
  await commentOnTicket(writer, ticket, 'First', []);
  for (const text of ['Second', 'First']) {
    const [comment] = relays[0].events.filter(({ kind }) => kind === 1111);
    await editTicketComment(writer, ticket, comment!, text);
  }
  expect(relays[0].events.filter(({ kind }) => kind === 1111)).toMatchObject([{ content: 'First' }]);
});

test('a comment is kept if the signer signs only one of the two events of an edit', async () => {
  await commentOnTicket(writer, ticket, 'Stays', []);
  const [comment] = relays[0].events;
  let signed = 0;
  const refusing = {
    signEvent: async (template: Parameters<typeof signer.signEvent>[0]) => {
      if (++signed > 1) throw new Error('No');
      return signer.signEvent(template);
    },
  };
  const user = { ...writer.user, signer: refusing } as unknown as GitWriter['user'];
  await expect(editTicketComment({ ...writer, user }, ticket, comment!, 'Else')).rejects.toThrow('No');
  expect(relays[0].events).toEqual([comment]);
});
