import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { loadLogins } from '#src/accounts/login/logins.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { showScreen, signIn } from '../control/signed-in-screen.fixture.tsx';
import { channelQueryKey } from './channel-rows.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import { useActivePause } from './use-active-pause.ts';
import { usePause } from './use-pause.ts';
import { useChannelSendRetry } from './use-channel-send-retry.ts';
import { sendFromComposer, useSendChannelMessage } from './use-send-channel-message.ts';

let relay: TestRelay;

beforeEach(async () => {
  relay = await openScreenRelay();
});

test('a message is shown before the relay has it and can be deleted; the owner can pause the community', async () => {
  const { channel, community, owner, state } = new SenderFixture([relay.url]);
  signIn(owner);
  await writeFolded(foldStateKey(community.idHex), state);
  const queryClient = new QueryClient();
  const key = channelQueryKey(channel.idHex);
  queryClient.setQueryData(key, []);
  const contents = () => queryClient.getQueryData<{ content: string }[]>(key)?.map(({ content }) => content);

  let [send, actions, pause]: [
    ReturnType<typeof useSendChannelMessage>?,
    ReturnType<typeof useChannelSendRetry>?,
    ReturnType<typeof usePause>?,
  ] = [];
  function Channel() {
    send = useSendChannelMessage(community, channel);
    actions = useChannelSendRetry(community, channel);
    pause = usePause(community);
    useActivePause(community);
    return null;
  }
  const close = showScreen(<Channel />, queryClient);
  await vi.waitFor(() => expect(pause?.canPause).toBe(true));

  let shownOnArrival: string[] | undefined;
  relay.script({ refuseEvents: () => void (shownOnArrival ??= contents()) });
  const { rumorId } = await send!({ content: 'hello' });
  const wraps = () => relay.events.filter(({ kind }) => kind === STREAM_WRAP_KIND);
  await vi.waitFor(async () => expect(await openChatBatch(wraps(), channel)).toMatchObject([{ content: 'hello' }]));
  expect(shownOnArrival).toEqual(['hello']);

  await actions!.deleteMessageWithResult(rumorId);
  await vi.waitFor(async () => expect(await openChatBatch(wraps(), channel)).toMatchObject([{ kind: 5 }]));

  await pause!.setPaused.mutateAsync({});
  await vi.waitFor(() => expect(pause?.isPaused).toBe(true));
  await pause!.clearPause.mutateAsync();
  await vi.waitFor(() => expect(pause?.isPaused).toBe(false));
  close();
});

test('a message goes to the channel it was written for, also if another channel is open by then', async () => {
  const { channel, community, owner, state } = new SenderFixture([relay.url]);
  signIn(owner);
  await writeFolded(foldStateKey(community.idHex), state);
  const queryClient = new QueryClient();
  const next = { ...channel, idHex: 'd'.repeat(64) as ChannelId };
  for (const { idHex } of [channel, next]) queryClient.setQueryData(channelQueryKey(idHex), []);

  const sends = new Map<ChannelId, ReturnType<typeof useSendChannelMessage>>();
  let go!: (channel: CommunityChannel) => void;
  function Channel() {
    const [open, setOpen] = useState(channel);
    const { user } = useCurrentUser();
    const send = useSendChannelMessage(community, open);
    useEffect(() => {
      go = setOpen;
      if (user) sends.set(open.idHex, send);
    }, [open, send, user]);
    return null;
  }
  const close = showScreen(<Channel />, queryClient);
  await vi.waitFor(() => expect(sends.has(channel.idHex)).toBe(true));
  go(next);
  await vi.waitFor(() => expect(sends.has(next.idHex)).toBe(true));
  await sends.get(channel.idHex)!({ content: 'for the first' });
  expect(queryClient.getQueryData(channelQueryKey(channel.idHex))).toMatchObject([{ content: 'for the first' }]);
  expect(queryClient.getQueryData(channelQueryKey(next.idHex))).toEqual([]);
  close();
});

test('a message that waits for its signature can be deleted without another signature', async () => {
  const { channel, community, owner, state } = new SenderFixture([relay.url]);
  localStorage.setItem(LOGIN_KEY, JSON.stringify([{ id: 'b', type: 'extension', pubkey: owner.pubkey, data: null }]));
  await loadLogins();
  const signEvent = vi.fn<() => Promise<never>>(() => new Promise(() => {}));
  vi.stubGlobal('nostr', { signEvent });
  onTestFinished(() => void vi.unstubAllGlobals());
  await writeFolded(foldStateKey(community.idHex), state);
  const queryClient = new QueryClient();
  const key = channelQueryKey(channel.idHex);
  queryClient.setQueryData(key, []);
  const rows = () => queryClient.getQueryData<{ rumorId: EventId }[]>(key) ?? [];
  let screen: [ReturnType<typeof useSendChannelMessage>, ReturnType<typeof useChannelSendRetry>] | undefined;
  function Channel() {
    screen = [useSendChannelMessage(community, channel), useChannelSendRetry(community, channel)];
    return null;
  }
  const close = showScreen(<Channel />, queryClient);
  await vi.waitFor(() => expect(screen).toBeDefined());
  const [send, { deleteMessage }] = screen!;
  await sendFromComposer(send, { content: 'hello' }); // The draft is no longer needed.
  await vi.waitFor(() => expect(signEvent).toHaveBeenCalledOnce());
  deleteMessage(rows()[0]!.rumorId);
  await vi.waitFor(() => expect(rows()).toEqual([]));
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(signEvent).toHaveBeenCalledOnce();
  close();
});
