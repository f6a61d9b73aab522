import 'fake-indexeddb/auto';
import { nsecEncode } from 'nostr-tools/nip19';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addLogin } from '#src/accounts/login/switch-account.ts';
import { createNsecLogin } from '#src/accounts/login/login-record.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { computeDeferredFold } from '#src/community/sync/control/deferred-folds.ts';
import { shownControlState } from '../signals/roster-watch.ts';
import { createHeldCall } from '../provider/held-call.ts';
import { joinVoice } from './join-voice.ts';

const [me, owner] = [newMember(), newMember()];
const room = newMember();
const UP = 'https://up.example';

const naming = (...brokers: readonly string[]) => ({ metadata: { name: '', relays: [], av_brokers: brokers } });

let toasts: unknown[];
let release: () => void;

beforeAll(() => addLogin(createNsecLogin(nsecEncode(me.sk))));
beforeEach(() => {
  toasts = [];
  release = presentToasts({
    show: ({ title, description }) => void toasts.push([title, description]),
    dismiss: () => {},
  });
  vi.stubGlobal('fetch', async (url: string) => {
    if (!url.startsWith(UP)) throw new TypeError('Failed to fetch');
    return new Response(null, { status: 204 });
  });
});
afterEach(() => {
  release();
  vi.unstubAllGlobals();
});

async function openChannel(changes: Partial<ControlState>) {
  const fixture = new ChannelFixture();
  const community = { idHex: fixture.communityIdHex } as Community;
  const voice = { room: { pk: room.pubkey, sk: room.sk } };
  const channel = { idHex: fixture.idHex, isPrivate: false, voice } as unknown as CommunityChannel;
  const state = controlStateWith({ ownerHex: owner.pubkey, ...changes });
  computeDeferredFold(foldStateKey(community.idHex), async () => state);
  await vi.waitUntil(() => shownControlState(community) !== undefined);
  return { channel, community };
}

test.each<[string, Partial<ControlState>, string | undefined, string | undefined]>([
  ['uses the broker that answers', naming('https://down.example', UP), UP, undefined],
  ['shows an error if no broker of the community answers', naming('https://down.example'), undefined, 'None of'],
  ['shows an error if there is no broker', {}, undefined, 'No reachable voice server.'],
  [
    'shows an error to a banned member',
    { banned: new Set<Pubkey>([me.pubkey]) },
    undefined,
    "You can't connect to this channel",
  ],
])('joinVoice %s', async (_, changes, broker, reason) => {
  const { channel, community } = await openChannel(changes);
  const call = createHeldCall();
  await joinVoice(call, community, channel);
  const { activeCall } = call.held();
  expect(activeCall?.tavrine?.broker).toBe(broker);
  expect(toasts.flat().join(' ')).toContain(reason ?? '');

  // Joining again doesn't affect a call that the user is already in.
  if (activeCall) await joinVoice(call, community, channel, 'https://other.example');
  expect(call.held().activeCall).toBe(activeCall);
});

test('joinVoice joins the channel selected last, whichever broker answers first', async () => {
  const { channel, community } = await openChannel(naming(UP));
  const other = { ...channel, idHex: new ChannelFixture().idHex };
  const answer = () => new Response(null, { status: 204 });
  let answerLate = () => {};
  const late = new Promise<Response>((resolve) => (answerLate = () => resolve(answer())));
  vi.stubGlobal('fetch', vi.fn(async () => answer()).mockReturnValueOnce(late));
  const call = createHeldCall();
  const first = joinVoice(call, community, channel);
  await joinVoice(call, community, other);
  answerLate();
  await first;
  expect(call.held().activeCall?.groupId).toBe(other.idHex);
});
