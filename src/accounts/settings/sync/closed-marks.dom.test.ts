import { expect, test } from 'vitest';
import { type AppConfig, DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { shortId } from '../documents/ancestry.ts';
import type { SettingsDocVersion } from '../documents/read-settings-doc.ts';
import { ConfigDoc } from './config-doc.ts';

type Marks = AppConfig['closedDms'];

const hex = (at: number) => String(at).padStart(64, '0');
const marks = (from: number, to: number): Marks =>
  Object.fromEntries(
    Array.from({ length: to - from }, (_, at) => [hex(from + at), { eventId: hex(from + at), createdAt: from + at }]),
  );

let count = 0;
function openDevice(closedDms: Marks) {
  const pubkey = `${count++}`.padStart(64, 'a') as Pubkey;
  let config: AppConfig = DEFAULT_APP_CONFIG;
  const doc = new ConfigDoc('dms', pubkey, (next) => (config = next instanceof Function ? next(config) : next));
  doc.hasUnsent();
  const close = (next: Marks) => (config = { ...config, closedDms: next });
  const accept = (next: readonly string[]) => (config = { ...config, acceptedDms: next });
  close(closedDms);
  return { doc, close, accept, closed: () => Object.keys(config.closedDms).length, accepted: () => config.acceptedDms };
}

let last: SettingsDocVersion | undefined;
function write({ doc }: ReturnType<typeof openDevice>): SettingsDocVersion {
  const at = (last?.event.created_at ?? 0) + 1;
  const ids = last ? [shortId(last.event.id), ...(last.doc.builtOn?.ids ?? [])] : [];
  last = {
    event: { id: String(at).repeat(64).slice(0, 64), created_at: at } as SettingsDocVersion['event'],
    doc: { ...doc.values(), builtOn: { at, ids } },
  };
  doc.addOwn(last);
  return last;
}

test('only the latest closed conversations are synced; the others stay closed and are not resent', async () => {
  const phone = openDevice(marks(0, 600));
  const first = write(phone);
  expect(JSON.stringify(first.doc).length).toBeLessThanOrEqual(40_960);
  expect(Object.keys(first.doc.closedDms ?? {}).at(0)).toBe(hex(599));
  expect(phone.doc.hasUnsent()).toBe(false);

  const laptop = openDevice({});
  await laptop.doc.takeIn([first]);
  const travelled = laptop.closed();
  expect(travelled).toBeGreaterThan(200);
  // One more entry pushes the oldest out of the document.
  laptop.close({ ...first.doc.closedDms, ...marks(600, 601) });
  await phone.doc.takeIn([write(laptop)]);
  expect([phone.closed(), phone.doc.hasUnsent()]).toEqual([601, false]);
});

test('only the latest accepted requests are synced; the others stay accepted and are not resent', async () => {
  const people = Array.from({ length: 701 }, (_, at) => hex(at));
  const phone = openDevice(marks(0, 100));
  phone.accept(people.slice(0, 700));
  const first = write(phone);
  expect(JSON.stringify(first.doc).length).toBeLessThanOrEqual(40_960);
  expect(Object.keys(first.doc.closedDms ?? {}).length).toBeGreaterThan(20);

  const laptop = openDevice({});
  await laptop.doc.takeIn([first]);
  const travelled = laptop.accepted();
  expect(travelled.length).toBeGreaterThan(400);
  // One more entry pushes the oldest out of the document.
  laptop.accept([...travelled, people[700]!]);
  await phone.doc.takeIn([write(laptop)]);
  expect(phone.accepted()).toEqual(people);
  expect([phone.doc.hasUnsent(), laptop.doc.hasUnsent()]).toEqual([false, false]);
});

test('a conversation reopened on another device is reopened on this one', async () => {
  const phone = openDevice(marks(0, 3));
  const laptop = openDevice({});
  await laptop.doc.takeIn([write(phone)]);
  laptop.close(marks(1, 3));
  await phone.doc.takeIn([write(laptop)]);
  expect(phone.closed()).toBe(2);
});
