import { expect, test } from 'vitest';
import { type AppConfig, DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import { effectiveNotifLevels, withNotifLevel } from './notification-levels.ts';

const config = (change: Partial<AppConfig>): AppConfig => ({ ...DEFAULT_APP_CONFIG, ...change });

test('effectiveNotifLevels prefers a chosen level to an older mute', () => {
  const levels = effectiveNotifLevels(
    config({
      mutedCommunities: ['t2:a', 'wss://Relay.example/'],
      mutedChannels: ['t2:a::b'],
      notifLevels: { 't2:a': 'all' },
    }),
  );
  expect(Object.fromEntries(levels)).toEqual({ 't2:a': 'all', 'wss://relay.example': 'nothing', 't2:a::b': 'nothing' });
});

test.each<[string, string, Partial<AppConfig>]>([
  ['a community', 't2:a', { mutedCommunities: ['t2:a'], mutedChannels: [] }],
  ['a channel', 't2:a::b', { mutedCommunities: [], mutedChannels: ['t2:a::b'] }],
  ['a conversation', 'dm:a', { mutedCommunities: [], mutedChannels: [] }],
])('withNotifLevel mutes and unmutes %s, with matching lists for older builds', (_, key, lists) => {
  const muted = withNotifLevel(config({}), key, 'nothing');
  expect(muted).toMatchObject({ ...lists, notifLevels: { [key]: 'nothing' } });
  expect(withNotifLevel(muted, key, undefined)).toEqual(config({}));
});

test('withNotifLevel unmutes a server whose URL was stored with a trailing slash', () => {
  const muted = config({ mutedCommunities: ['wss://relay.example/'] });
  expect(withNotifLevel(muted, 'wss://relay.example', undefined).mutedCommunities).toEqual([]);
});
