import 'fake-indexeddb/auto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { NEW_GROUP } from '../../../test/network/groups/group-rules.ts';
import { startGroupServers } from '../../../test/network/groups/group-servers.ts';
import { startMediaServer } from '../../../test/network/media-server.ts';
import { memberNamed } from '../../../test/network/seed-members.ts';
import { groupIdOf } from '../model/relay-group.ts';
import { loadRelayGroups } from './load-relay-groups.ts';

let media: Awaited<ReturnType<typeof startMediaServer>>;
let servers: Awaited<ReturnType<typeof startGroupServers>>;
beforeAll(async () => {
  media = await startMediaServer();
  servers = await startGroupServers({ media });
});
afterAll(async () => {
  await servers.close();
  await media.close();
});

test(
  'loadRelayGroups still returns a hidden group while the login awaits the user’s approval',
  { timeout: 30_000 },
  async () => {
    const alice = memberNamed('alice')!;
    const members = new Map([[alice.pubkey, ['admin']]]);
    servers.groups.found({ ...NEW_GROUP, id: 'secret', tags: [['name', 'Secret'], ['hidden'], ['private']], members });
    const eventStore = getEventStore();
    const { url: relay } = servers.relay;
    const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
    const visit = async (approval: Promise<unknown>) => {
      const signer = { signEvent: (template: EventTemplate) => approval.then(() => alice.sign(template)) };
      const account = { pubkey: alice.pubkey, signer, isLocalKey: false };
      const nostr = new RoutedRelayPool({ relaySets, account }, ((url) => new WebSocket(url)) as OpenSocket);
      const { signal } = new AbortController();
      const question = { relayKey: undefined, listedIds: ['secret'], me: alice.pubkey };
      const { events } = await loadRelayGroups({ nostr, eventStore, relay, signal, ...question });
      for (const event of events) await (await eventStore).event(event, { relay });
      await nostr.close();
      return events.map(groupIdOf);
    };
    expect(await visit(Promise.resolve())).toContain('secret');
    expect(await visit(new Promise(() => {}))).toContain('secret');
    expect((await (await eventStore).query([{ kinds: [39_000] }], { relay })).map(groupIdOf)).toContain('secret');
  },
);
