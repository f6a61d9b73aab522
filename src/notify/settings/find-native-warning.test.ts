import { expect, test } from 'vitest';
import { findNativeTrouble } from './find-native-warning.ts';
import type { NativeHealth } from './native-notifications.ts';

const WELL: NativeHealth = {
  serviceRunning: true,
  configEnabled: true,
  configRevision: 1,
  loadedConfigRevision: 1,
  postNotificationsGranted: true,
  notificationsEnabled: true,
  messageChannelImportance: 4,
  callChannelImportance: 4,
  serviceChannelImportance: 2,
  socketOpenCount: 1,
  socketTotalCount: 2,
  relayWatchCount: 2,
  groupWatchCount: 0,
  dmPeerWatchCount: 0,
  tavrineStreamWatchCount: 3,
  signerStatus: 'ready',
  authStatus: 'ok',
  activeNotificationCount: 0,
};
const OFF = { serviceRunning: false, configEnabled: false, socketOpenCount: 0, signerStatus: 'unavailable' };

test.each<[what: string, part: Partial<NativeHealth>, isOn: boolean, trouble: object | undefined]>([
  ['everything works', {}, true, undefined],
  ['the service is stopped and notifications are disabled', OFF, false, undefined],
  ['the service is stopped although notifications are enabled', OFF, true, { warning: 'stopped', mendedIn: [] }],
  [
    'the message channel has a low importance',
    { messageChannelImportance: 3 },
    true,
    { warning: 'messagesQuiet', mendedIn: ['messages'] },
  ],
  [
    'the whole app and its call channel are blocked',
    { postNotificationsGranted: false, messageChannelImportance: 0, callChannelImportance: 0 },
    true,
    { warning: 'appBlocked', mendedIn: ['app', 'calls'] },
  ],
  ['the service has loaded an old config', { loadedConfigRevision: 0 }, true, { warning: 'staleConfig', mendedIn: [] }],
  ['no relay is connected', { socketOpenCount: 0 }, true, { warning: 'disconnected', mendedIn: [] }],
  ['relays reject the login', { authStatus: 'rejected' }, true, { warning: 'relayAuth', mendedIn: [] }],
])('findNativeTrouble if %s', (_, part, isOn, trouble) =>
  expect(findNativeTrouble({ ...WELL, ...part }, isOn)).toEqual(trouble),
);
