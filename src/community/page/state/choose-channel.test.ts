import { expect, test } from 'vitest';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelOfHashtag, chooseChannel } from './choose-channel.ts';

const channels = ['first', MAIN_CHANNEL_ID, 'last'].map((id) => ({ idHex: id as ChannelId }));

test.each([
  ['the channel in the URL', 'last', 'first', true, true, 'last'],
  ['undefined while the channel in the URL may still load', 'new', 'first', false, true, undefined],
  ['undefined if the channel in the URL does not exist', 'gone', 'last', true, true, undefined],
  ['the main channel on a desktop if the last one is gone', undefined, 'gone', true, true, MAIN_CHANNEL_ID],
  ['the last channel on a desktop', undefined, 'last', false, true, 'last'],
  ['the main channel on a desktop at the first visit', undefined, undefined, true, true, MAIN_CHANNEL_ID],
  ['undefined on a phone', undefined, 'last', true, false, undefined],
])('chooseChannel returns %s', (_, routed, remembered, isComplete, isDesktop, shown) =>
  expect(chooseChannel(channels, { routed, remembered, isComplete, isDesktop })?.idHex).toBe(shown),
);

test.each([
  ['#Show-and-Tell', 'Show and tell!'],
  ['#general', 'general'],
  ['#chat', 'general'],
  ['#_', undefined],
])('channelOfHashtag for %s returns %j', (tag, name) => {
  const named = ['🎉', 'Show and tell!', 'general'].map((each) => ({
    idHex: (each === 'general' ? MAIN_CHANNEL_ID : each) as ChannelId,
    name: each,
  }));
  expect(channelOfHashtag(named, tag, 'Chat')?.name).toBe(name);
});
