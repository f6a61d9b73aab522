import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { joinPeerKey } from '#src/dm/conversation-key.ts';
import { Person } from '#src/dm/person.fixture.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { openTabNode } from '../realtime/tab-node.fixture.ts';
import type { MiniAppSync } from '../types.ts';
import { stateTags } from './state-update.ts';

const ana = new Person();
const bo = new Person();
const SESSION = 'A'.repeat(52);
const SOON = { interval: 20, timeout: 20_000 };

interface Player {
  readonly sync: MiniAppSync;
  readonly close: Release;
  /** Writes in the channel what any other client could. */
  readonly write?: (input: ChannelSendInput) => Promise<unknown>;
}
const open = new Set<Release>();
let runs = 0;
afterEach(() => {
  for (const close of open) close();
  open.clear();
  runs++;
});

/** Opens the device with this name. The same name is the same device again. */
type Play = (device: string, person: Person, peer: Person) => Promise<Player>;

async function startDevice(name: string, openDevice: () => Promise<Player>): Promise<Player> {
  startAs(`${runs}:${name}`);
  // Bo's clock is behind. His answers must still be ordered after what he has seen.
  if (name === 'bo') (await import('#src/core/clock.ts')).setClockOffset(-2_000);
  const { provideRealtimeNode } = await import('../realtime/realtime-node.ts');
  const node = openTabNode('nodes');
  provideRealtimeNode(async () => node);
  const player = await openDevice();
  const close = () => {
    player.close();
    node.close();
    open.delete(close);
  };
  open.add(close);
  await vi.waitFor(() => expect(player.sync).toBeDefined(), SOON);
  return {
    ...player,
    close,
    get sync() {
      return player.sync;
    },
  };
}

async function inChannel(relay: TestRelay): Promise<Play> {
  const { community, generalChannelId } = freshCommunity('Harbour', ana.pubkey, [relay.url]);
  const edition = buildChannelEdition(
    generalChannelId,
    { name: 'general', private: false },
    { version: 1, actorPubkey: ana.pubkey, createdAtSecs: nowSeconds() },
  );
  relay.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(ana.secretKey)));
  return (name, { pubkey, secretKey: sk }) =>
    startDevice(name, async () => {
      const { openDevice } = await import('#src/community/view/member-device.fixture.tsx');
      const { AppSync } = await import('./app-sync.tsx');
      const { usePendingChannelSendRecovery } =
        await import('#src/community/sync/send/use-pending-channel-send-recovery.ts');
      const { useCommunityChannels } = await import('#src/community/sync/control/use-community-channels.ts');
      const { useSendChannelMessage } = await import('#src/community/sync/send/use-send-channel-message.ts');
      await loadPageParts();
      const scope = {
        kind: 'tavrine',
        community,
        channel: { idHex: bytesToHex(generalChannelId) as ChannelId },
      } as const;
      let sync: MiniAppSync;
      let write: Player['write'];
      function App() {
        usePendingChannelSendRecovery();
        write = useSendChannelMessage(community, useCommunityChannels(community)[0]);
        return (
          <AppSync scope={scope} sessionId={SESSION}>
            {(next) => {
              sync = next;
              return null;
            }}
          </AppSync>
        );
      }
      const device = openDevice({ community, member: { pubkey, sk }, children: <App /> });
      await vi.waitFor(() => expect(device.screen.isReady).toBe(true), SOON);
      return {
        close: device.close,
        write: (input) => write!(input),
        get sync() {
          return sync;
        },
      };
    });
}

async function inPrivate(relay: TestRelay): Promise<Play> {
  return (name, person, peer) =>
    startDevice(name, async () => {
      const { openDevice } = await import('#src/dm/conversation/dm-device.fixture.tsx');
      const { useDmAppSync } = await import('./use-dm-app-sync.ts');
      await loadPageParts();
      const scope = { kind: 'dm', conversation: joinPeerKey([peer.pubkey]) } as const;
      const device = openDevice({ person, relays: [relay.url] }, () => useDmAppSync(scope, SESSION));
      await vi.waitFor(() => expect(device.screen).toBeDefined(), SOON);
      return {
        close: device.close,
        get sync() {
          return device.screen;
        },
      };
    });
}

const QUICK_MOVES = Array.from({ length: 20 }, (_, at) => at);
const payloadsOf = ({ sync }: Player) => sync.stateUpdates.map(({ payload }) => payload);

test.each([
  ['a channel', inChannel],
  ['a private conversation', inPrivate],
])('in %s two players share the app state, also after being offline or joining late', async (_, prepare) => {
  const relay = await openScreenRelay();
  const play = await prepare(relay);
  const hers = await play('ana', ana, bo);
  const his = await play('bo', bo, ana);
  hers.sync.sendState({ move: 'e4' }, { info: 'Ana begins', document: '' });
  await vi.waitFor(() => expect(payloadsOf(his)).toEqual([{ move: 'e4' }]), SOON);
  expect(his.sync.stateUpdates[0]).toMatchObject({ payload: { move: 'e4' }, info: 'Ana begins' });
  const [first] = his.sync.stateUpdates;
  const moves = [{ move: 'e4' }, { move: 'e5' }];
  his.sync.sendState(moves[1], {});
  await vi.waitFor(() => expect(payloadsOf(hers)).toEqual(moves), SOON);

  // Relays reject it now, but Ana's own device keeps it.
  relay.script({ refuseEvents: 'error: not now' });
  hers.sync.sendState('resigns', {});
  await vi.waitFor(() => expect(payloadsOf(hers)).toEqual([...moves, 'resigns']), SOON);
  hers.close();
  const again = await play('ana', ana, bo);
  await vi.waitFor(() => expect(payloadsOf(again)).toEqual([...moves, 'resigns']), SOON);
  relay.script();
  globalThis.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(payloadsOf(his)).toEqual([...moves, 'resigns']), SOON);
  expect(his.sync.stateUpdates[0]).toBe(first);

  expect(() => again.sync.sendState('x'.repeat(41_000), {})).toThrow('too long');
  expect(payloadsOf(again)).toHaveLength(3);
  const tablet = await play('tablet', ana, bo);
  await vi.waitFor(() => expect(payloadsOf(tablet)).toEqual([...moves, 'resigns']), SOON);
});

test('moves sent in quick succession keep their order', async () => {
  const play = await inPrivate(await openScreenRelay());
  const hers = await play('ana', ana, bo);
  const his = await play('bo', bo, ana);
  for (const move of QUICK_MOVES) hers.sync.sendState(move, {});
  await vi.waitFor(() => expect(payloadsOf(his)).toEqual(QUICK_MOVES), SOON);
});

test('updates from other clients with the same timestamp are all kept', async () => {
  const play = await inChannel(await openScreenRelay());
  const his = await play('bo', bo, ana);
  const hers = await play('ana', ana, bo);
  const moment = { kind: APP_STATE_KIND, extraTags: stateTags(SESSION, {}), ms: nowSeconds() * 1_000 };
  for (const content of ['1', '2']) await hers.write?.({ ...moment, content });
  await vi.waitFor(() => expect(new Set(payloadsOf(his))).toEqual(new Set([1, 2])), SOON);
});

test.each([
  ['a channel', inChannel],
  ['a private conversation', inPrivate],
])('in %s two devices connect and exchange realtime data', async (_, prepare) => {
  const relay = await openScreenRelay();
  const play = await prepare(relay);
  const hers = await play('ana', ana, bo);
  const his = await play('bo', bo, ana);
  const heard: number[] = [];
  his.sync.onRealtime((bytes) => heard.push(...bytes));
  await hers.sync.realtimeReady?.();
  await vi.waitFor(() => {
    hers.sync.sendRealtime(Uint8Array.of(7));
    expect(heard).toContain(7);
  }, SOON);
});

test('in a relay group the relay transmits the app state and a limited rate of realtime data', async () => {
  const relay = await openScreenRelay();
  const play = (name: string, person: Person) =>
    startDevice(name, async () => {
      const { openDevice } = await import('#src/dm/conversation/dm-device.fixture.tsx');
      const { useGroupAppSync } = await import('./use-group-app-sync.ts');
      await loadPageParts();
      const scope = { kind: 'nip29', relayUrl: relay.url, groupId: 'harbour' } as const;
      const device = openDevice({ person, relays: [relay.url] }, () => useGroupAppSync(scope, 'chess'));
      await vi.waitFor(() => expect(device.screen).toBeDefined(), SOON);
      return {
        close: device.close,
        get sync() {
          return device.screen;
        },
      };
    });
  const hers = await play('ana', ana);
  const his = await play('bo', bo);
  hers.sync.sendState({ move: 'e4' }, { summary: '1 move' });
  await vi.waitFor(() => expect(payloadsOf(his)).toEqual([{ move: 'e4' }]), SOON);
  expect(payloadsOf(hers)).toHaveLength(1);
  const moves = [{ move: 'e4' }, { move: 'e5' }];
  his.sync.sendState(moves[1], {});
  await vi.waitFor(() => expect(payloadsOf(hers)).toEqual(moves), SOON);
  expect(() => hers.sync.sendState('x'.repeat(41_000), {})).toThrow('too long');
  for (const move of QUICK_MOVES) hers.sync.sendState(move, {});
  const all = [...moves, ...QUICK_MOVES];
  await vi.waitFor(() => expect(payloadsOf(his)).toEqual(all), SOON);

  const heard: string[] = [];
  hers.sync.onRealtime((bytes) => heard.push(`ana ${bytes.join()}`));
  his.sync.onRealtime((bytes) => heard.push(`bo ${bytes.join()}`));
  const junk = {
    kind: 24_450,
    content: 'no Base64!',
    tags: [
      ['h', 'harbour'],
      ['i', 'chess'],
    ],
    created_at: nowSeconds(),
  };
  relay.add(await ana.signer.signEvent(junk));
  hers.sync.sendRealtime(Uint8Array.of(7, 8));
  await vi.waitFor(() => expect(heard).toEqual(['bo 7,8']), SOON);
  // Each message is signed, so the number per second is limited.
  for (let at = 0; at < 30; at++) hers.sync.sendRealtime(Uint8Array.of(at));
  await sleep(500);
  expect(heard.length).toBeLessThan(12);

  relay.script({ down: true });
  relay.cut();
  const tablet = await play('tablet', ana);
  // Longer than the time-out for an answer.
  await sleep(8_500);
  relay.script();
  globalThis.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(payloadsOf(tablet)).toEqual(all), SOON);

  // These are the tablet's own modules, because it was opened last.
  const { NsecSigner } = await import('#src/accounts/signers/secret-key-signer.ts');
  const { presentToasts } = await import('#src/shell/ui/toasts/toast.ts');
  const titles: unknown[] = [];
  presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} });
  vi.spyOn(NsecSigner.prototype, 'signEvent').mockRejectedValueOnce(new Error('Refused'));
  tablet.sync.sendState('resigns', {});
  await vi.waitFor(() => expect(titles).toEqual(["What you did in the app wasn't sent"]), SOON);
});
