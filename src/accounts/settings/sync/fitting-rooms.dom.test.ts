import { expect, test } from 'vitest';
import { type AppConfig, DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { withNotifLevel } from '../../lists/notification-levels.ts';
import { shortId } from '../documents/ancestry.ts';
import type { SettingsDocVersion } from '../documents/read-settings-doc.ts';
import { ConfigDoc } from './config-doc.ts';
import type { ConfigDocName } from './config-fields.ts';

const room = (at: number) => `t2:${'c'.repeat(64)}::${String(at).padStart(64, '0')}`;
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => from + at);

let count = 0;
function openDevice(name: ConfigDocName) {
  const pubkey = `${count++}`.padStart(64, 'a') as Pubkey;
  let config: AppConfig = DEFAULT_APP_CONFIG;
  const doc = new ConfigDoc(name, pubkey, (next) => (config = next instanceof Function ? next(config) : next));
  doc.hasUnsent();
  return {
    doc,
    change: (edit: (config: AppConfig) => AppConfig) => (config = edit(config)),
    muted: () => Object.keys(config.notifLevels).length,
    followed: () => config.topicSubscriptions,
  };
}

let last: SettingsDocVersion | undefined;
function write({ doc }: ReturnType<typeof openDevice>, isLargeAccepted = false): SettingsDocVersion {
  const at = (last?.event.created_at ?? 0) + 1;
  const ids = last ? [shortId(last.event.id), ...(last.doc.builtOn?.ids ?? [])] : [];
  last = {
    event: { id: String(at).padStart(64, '0'), created_at: at } as SettingsDocVersion['event'],
    doc: { ...doc.values(isLargeAccepted), builtOn: { at, ids } },
  };
  expect(JSON.stringify(last.doc).length).toBeLessThanOrEqual(isLargeAccepted ? 65_535 : 40_960);
  doc.addOwn(last);
  return last;
}
const mute = (rooms: readonly number[], level?: 'nothing') => (config: AppConfig) =>
  rooms.reduce((muted, at) => withNotifLevel(muted, room(at), level), config);

test('muted rooms that do not fit into the document stay muted on their device and are not resent', async () => {
  last = undefined;
  const [phone, laptop] = [openDevice('notifications'), openDevice('notifications')];
  phone.change(mute(range(0, 200), 'nothing'));
  await laptop.doc.takeIn([write(phone)]);
  const synced = laptop.muted();
  expect(synced).toBeGreaterThan(130);
  expect([phone.muted(), phone.doc.hasUnsent(), laptop.doc.hasUnsent()]).toEqual([200, false, false]);

  // The laptop has no space either. Both continue to write the same rooms.
  laptop.change(mute([500], 'nothing'));
  expect(laptop.doc.hasUnsent()).toBe(false);
  // Unmuting makes space for others.
  laptop.change(mute([0, 1]));
  await phone.doc.takeIn([write(laptop)]);
  expect([phone.muted(), laptop.muted()]).toEqual([199, synced - 1]);
  await laptop.doc.takeIn([write(phone)]);
  expect([phone.muted(), phone.doc.hasUnsent(), laptop.doc.hasUnsent()]).toEqual([199, false, false]);
});

test('followed topics that no longer fit into the document stay followed', async () => {
  last = undefined;
  const [phone, laptop] = [openDevice('rail'), openDevice('rail')];
  phone.change((config) => ({ ...config, topicSubscriptions: range(0, 290).map(room) }));
  await laptop.doc.takeIn([write(phone)]);
  expect(laptop.followed()).toHaveLength(290);
  laptop.change((config) => ({ ...config, definitions: ['x'.repeat(4_000)] }));
  await phone.doc.takeIn([write(laptop)]);
  expect([phone.followed().length, phone.doc.hasUnsent(), laptop.doc.hasUnsent()]).toEqual([290, false, false]);
});

test('muted rooms in a large document of an older build stay in it as long as relays accept one', async () => {
  last = undefined;
  const [phone, laptop] = [openDevice('notifications'), openDevice('notifications')];
  const old = mute(range(0, 200), 'nothing')(DEFAULT_APP_CONFIG);
  const { mutedChannels, mutedCommunities, notifLevels } = old;
  const event = { id: '9'.repeat(64), created_at: 1 } as SettingsDocVersion['event'];
  last = { event, doc: { mutedChannels, mutedCommunities, notifLevels } };
  for (const { doc } of [phone, laptop]) await doc.takeIn([last]);
  phone.change(mute([0]));
  phone.change((config) => withNotifLevel(config, room(1), 'mentions'));
  await laptop.doc.takeIn([write(phone, true)]);
  expect([Object.keys(last.doc.notifLevels ?? {}).length, laptop.muted()]).toEqual([199, 199]);

  // The account has moved to other relays.
  laptop.change(mute([2]));
  await phone.doc.takeIn([write(laptop)]);
  expect([phone.muted(), phone.doc.hasUnsent(), laptop.doc.hasUnsent()]).toEqual([199, false, false]);
});
