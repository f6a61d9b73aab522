import { expect, test } from 'vitest';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelOfHashtag, chooseChannel } from './choose-channel.ts';

const channels = ['first', MAIN_CHANNEL_ID, 'last'].map((id) => ({ idHex: id as ChannelId }));

test.each([
  ['the one in the address', 'last', 'first', true, true, 'last'],
  ['nothing while the one in the address may still come', 'new', 'first', false, true, undefined],
  ['none for an address that leads nowhere', 'gone', 'last', true, true, undefined],
  ['the main one, beside the list, when the last one is gone', undefined, 'gone', true, true, MAIN_CHANNEL_ID],
  ['the last one, beside the list', undefined, 'last', false, true, 'last'],
  ['the main one, beside the list, for who was never here', undefined, undefined, true, true, MAIN_CHANNEL_ID],
  ['none where the list covers the page', undefined, 'last', true, false, undefined],
])('a community shows %s', (_, routed, remembered, isComplete, isDesktop, shown) =>
  expect(chooseChannel(channels, { routed, remembered, isComplete, isDesktop })?.idHex).toBe(shown),
);

test.each([
  ['#Show-and-Tell', 'Show and tell!'],
  ['#general', 'general'],
  ['#chat', 'general'],
  ['#_', undefined],
])('%s names the channel %j', (tag, name) => {
  const named = ['🎉', 'Show and tell!', 'general'].map((each) => ({
    idHex: (each === 'general' ? MAIN_CHANNEL_ID : each) as ChannelId,
    name: each,
  }));
  expect(channelOfHashtag(named, tag, 'Chat')?.name).toBe(name);
});
