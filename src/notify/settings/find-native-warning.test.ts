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
  ['all is well', {}, true, undefined],
  ['it is off and nobody wants it', OFF, false, undefined],
  ['it is off although somebody wants it', OFF, true, { warning: 'stopped', mendedIn: [] }],
  ['messages are quiet', { messageChannelImportance: 3 }, true, { warning: 'messagesQuiet', mendedIn: ['messages'] }],
  [
    'the whole app is blocked, and calls too',
    { postNotificationsGranted: false, messageChannelImportance: 0, callChannelImportance: 0 },
    true,
    { warning: 'appBlocked', mendedIn: ['app', 'calls'] },
  ],
  ['an old config', { loadedConfigRevision: 0 }, true, { warning: 'staleConfig', mendedIn: [] }],
  ['no relay', { socketOpenCount: 0 }, true, { warning: 'disconnected', mendedIn: [] }],
  ['refused logins alone', { authStatus: 'rejected' }, true, { warning: 'relayAuth', mendedIn: [] }],
])('%s', (_, part, isOn, trouble) => expect(findNativeTrouble({ ...WELL, ...part }, isOn)).toEqual(trouble));
