import 'fake-indexeddb/auto';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { createNsecLogin } from '#src/accounts/login/login-record.ts';
import { storeLogins } from '#src/accounts/login/logins.ts';
import { removeLoginAndSwitch } from '#src/accounts/login/switch-account.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { dmStoreTenant } from '#src/core/names/databases.ts';
import { foldStateKey, owedEventsPrefix, scopeCursorName } from '#src/core/names/kv-prefixes.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { clearFoldCache, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { advanceWireCursor } from '#src/core/wire/wire-cursors.ts';
import { composerDrafts, saveComposerDraft } from '#src/chat/composer/draft/composer-drafts.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import type { FoldedChannel } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { saveDeviceCopy } from '#src/community/sync/list/save-device-copy.ts';
import { putOutboxEntry } from '#src/community/sync/outbox/channel-outbox.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { chatSnapshotKey, writeChatSnapshot } from '#src/dm/snapshots/chat-snapshots.ts';
import { noteAppOrigin } from '#src/apps/frame/app-origins.ts';
import { removeLeftAccounts } from './remove-left-accounts.ts';

const greta = createNsecLogin(nsecEncode(generateSecretKey()));
const mateo = createNsecLogin(nsecEncode(generateSecretKey()));
const idOf = (text: string) => text.repeat(32);

async function everythingStored(): Promise<string> {
  const done = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const found: unknown[] = [Object.entries(localStorage)];
  for (const { name = '' } of await indexedDB.databases()) {
    const database = await done(indexedDB.open(name));
    found.push(name);
    for (const store of database.objectStoreNames) {
      const objects = database.transaction(store).objectStore(store);
      found.push(await done(objects.getAllKeys()), await done(objects.getAll()));
    }
    database.close();
  }
  return JSON.stringify(found);
}

/** Each text says who can read it. */
async function write(author: Pubkey, peer: Pubkey, name: string) {
  const db = getLocalDb();
  const text = `${name} alone`;
  const event = { pubkey: author, created_at: 1, kind: 14, tags: [], content: text };
  await db.tenant(dmStoreTenant(author)).event({ ...event, id: idOf(name === 'Greta' ? 'a1' : 'a2') });
  writeChatSnapshot(chatSnapshotKey.dm17(author, peer), [{ content: text }]);
  setActivePubkey(author);
  saveComposerDraft(`dm:${peer}`, { content: text });
  localStorage.setItem(`ostrel:app-config:${author}`, text);
  await writeFolded(`dm17-cursor:${author}`, text);
  advanceWireCursor('wss://one.example/' as RelayUrl, [{ kinds: [1059] }], 1);
  const answers = [Promise.resolve(), new Promise(() => {})];
  oweToRelays({ ...event, id: idOf('e1'), sig: '' }, ['wss://one.example/', 'wss://two.example/'], answers);
  await expect.poll(() => db.kv.list({ prefix: owedEventsPrefix(author) })).toHaveLength(1);
  await enqueueOutbox({ ...event, id: idOf(name === 'Greta' ? 'd1' : 'd2'), sig: 'signed' });
}

test('logging out one of two accounts deletes all data that the other account can’t read', async () => {
  vi.spyOn(window.location, 'assign').mockImplementation(() => {});
  await composerDrafts.ready();
  const shared = freshCommunity('Harbour', greta.pubkey, []).community;
  const own = freshCommunity('Cellar', mateo.pubkey, []).community;
  const open = idOf('c1') as ChannelId;
  const closed = idOf('c2') as ChannelId;
  const cellar = idOf('c3') as ChannelId;
  const entryOf = (community: typeof shared, channels: readonly ChannelId[] = []) => ({
    community_id: community.idHex,
    current: {
      ...joinMaterialFromCommunity(community, { relays: [] }),
      channels: channels.map((id) => ({ id, epoch: 1, name: 'den', key: idOf('f1') })),
    },
    added_at: 1,
  });
  await saveDeviceCopy(greta.pubkey, { list: { entries: [entryOf(shared)], tombstones: [] } });
  await saveDeviceCopy(mateo.pubkey, {
    list: { entries: [entryOf(shared, [closed]), entryOf(own, [cellar])], tombstones: [] },
  });
  const state = foldControlState([], shared.id, greta.pubkey, 0);
  const channel = { channelIdHex: open, isPrivate: false, deleted: false, metadata: {} } as unknown as FoldedChannel;
  await writeFolded(foldStateKey(shared.idHex), { ...state, channels: new Map([[open, channel]]) });

  await write(greta.pubkey, mateo.pubkey, 'Greta');
  await write(mateo.pubkey, greta.pubkey, 'Mateo');
  advanceWireCursor('wss://his.example/' as RelayUrl, [{ kinds: [1059] }], 1);
  const say = async (communityId: CommunityId, channelId: ChannelId, id: string, content: string) => {
    const tags = [['channel', channelId]];
    await communityStore(communityId).event({ id, pubkey: greta.pubkey, created_at: 1, kind: 9, tags, content });
    await writeFolded(scopeCursorName(channelId), { exhausted: true });
  };
  await say(shared.idHex, open, idOf('b1'), 'Greta too');
  await say(shared.idHex, closed, idOf('b2'), 'Mateo alone');
  await say(own.idHex, cellar, idOf('b3'), 'Mateo alone');
  await say(shared.idHex, open, idOf('b4'), 'Mateo alone');
  const place = { communityIdHex: shared.idHex, channelIdHex: open, kind: 9, tags: [], ms: 1, createdAt: 1 };
  const unsent = { rumorId: idOf('b4') as EventId, viewer: mateo.pubkey, content: 'Mateo alone', epoch: '1' };
  putOutboxEntry({ ...place, ...unsent, relays: [], state: 'failed' }, false);
  noteAppOrigin('herapp', greta.pubkey);
  noteAppOrigin('hisapp', mateo.pubkey);

  await storeLogins([mateo, greta]);
  await removeLoginAndSwitch(mateo.id);
  clearFoldCache();
  await removeLeftAccounts();

  const stored = await everythingStored();
  expect(stored).not.toContain('Mateo alone');
  expect(stored.match(/Greta alone/g)).toHaveLength(7);
  expect(stored).toContain('Greta too');
  expect(stored).not.toContain(own.idHex);
  expect(stored).not.toContain(closed); // Its history is read again when the account comes back.
  expect(await readFolded(scopeCursorName(open))).toEqual({ exhausted: true });
  expect(stored).not.toContain(dmStoreTenant(mateo.pubkey));
  expect(stored).toContain(`${greta.pubkey},1059`);
  expect(stored).not.toContain(`${mateo.pubkey},1059`);
  expect(stored).not.toContain('his.example');
  // The data of his mini-apps is under other origins, which are opened in hidden frames to clear it.
  expect([...document.querySelectorAll('iframe')].map(({ src }) => new URL(src).host.split('.')[0])).toEqual([
    'hisapp',
  ]);
});
