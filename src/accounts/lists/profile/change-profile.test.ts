import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { edition, newestOn, startAccountNetwork, type AccountNetwork } from '../own/account-device.fixture.ts';
import { repairList } from '../own/change-list.ts';
import type { ListAccess } from '../own/read-list.ts';
import { changeProfile } from './change-profile.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const profile = (content: Record<string, unknown>, created_at = 1_000): NostrEvent =>
  edition({ kind: 0, created_at, content: JSON.stringify(content) });
const setName = (access: ListAccess, name: string) =>
  changeProfile(access, {
    edit: ({ content, tags }) => ({ content: { ...content, name }, tags }),
    onKept: () => {},
  });
const published = () => JSON.parse(newestOn(network.relays, 0)?.content ?? '{}') as unknown;

test('changeProfile rejects and replaces nothing if no relay answers', async () => {
  const device = await network.openDevice();
  for (const relay of network.relays) {
    relay.add(profile({ name: 'Ana', picture: 'https://pictures.example/ana.png' }));
    relay.script({ silent: true });
  }
  await expect(setName(device, 'Anna')).rejects.toThrow('None of your relays');
  expect(published()).toEqual({ name: 'Ana', picture: 'https://pictures.example/ana.png' });
});

test('a newer profile on a silent relay is merged with the changes made meanwhile', async () => {
  const [first, second] = network.relays;
  const device = await network.openDevice();
  first.add(profile({ name: 'Ana', about: 'Roofs' }));
  second.add(profile({ name: 'Ana', about: 'Roofs and rain', website: 'https://ana.example' }, 2_000));
  second.script({ silent: true });
  await setName(device, 'Anna');
  expect(published()).toMatchObject({ about: 'Roofs and rain' });

  second.script({ silent: false });
  await setName(device, 'Anna!');
  expect(published()).toEqual({ name: 'Anna!', about: 'Roofs and rain', website: 'https://ana.example' });
});

test('concurrent changes to different profile fields are merged; the later value of a field wins', async () => {
  for (const relay of network.relays) relay.add(profile({ name: 'Ana', about: 'Roofs' }));
  const device = await network.openDevice();
  await setName(device, 'Anna');
  const secs = newestOn(network.relays, 0)!.created_at;
  const publishTheirs = async (content: Record<string, unknown>, created_at: number) => {
    const theirs = profile(content, created_at);
    for (const relay of network.relays) relay.add(theirs);
    return repairList(device, 0, theirs);
  };
  expect(await publishTheirs({ name: 'Ana', about: 'Rain' }, secs + 1)).toBe(true);
  expect(published()).toEqual({ name: 'Anna', about: 'Rain' });
  expect(await publishTheirs({ name: 'Annie', about: 'Roofs' }, secs + 3)).toBe(false);
});

test('changeProfile resolves if one relay refuses the profile, and rejects if all do', async () => {
  const [first, second] = network.relays;
  const device = await network.openDevice();
  for (const relay of network.relays) relay.add(profile({ name: 'Ana' }));
  second.script({ refuseEvents: 'blocked: members only' });
  await setName(device, 'Anna');
  expect(JSON.parse(newestOn([first], 0)?.content ?? '')).toEqual({ name: 'Anna' });
  first.script({ refuseEvents: 'blocked: members only' });
  await expect(setName(device, 'Anna!')).rejects.toMatchObject({ name: 'PublishQueuedError' });
});
