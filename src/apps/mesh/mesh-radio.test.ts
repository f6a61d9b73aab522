import { expect, onTestFinished, test, vi } from 'vitest';
import type { MeshDevice } from '#src/core/native/bluetooth-mesh.ts';
import { Listeners } from '#src/core/listeners.ts';
import { until } from '#src/core/until.fixture.ts';
import { createMeshRadio, type MeshWishes } from './mesh-radio.ts';
import { scriptedRadio, type Air } from './scripted-radio.fixture.ts';

const ADA = 'a1a1000000000ada';
const BOB = 'b2b2000000000b0b';

function openAir(): BroadcastChannel {
  const air = new BroadcastChannel('air');
  onTestFinished(() => air.close());
  return air;
}

/** A device whose user has switched the mesh on. */
function openDevice(peerID: string, wishes: Partial<MeshWishes>) {
  const events = new Listeners<[eventName: string, data: unknown]>();
  const calls = scriptedRadio(peerID, openAir() as Air, (...event) => events.notify(...event));
  const listen: MeshDevice['listen'] = (wanted, listener) =>
    events.subscribe((eventName, data) => eventName === wanted && listener(data));
  const radio = createMeshRadio({ calls, listen });
  radio.want({ enabled: true, ...wishes });
  onTestFinished(radio.watch());
  return { calls, radio };
}

/** Returns everything that others in range can receive. */
function overhear(): () => string {
  const heard: unknown[] = [];
  openAir().onmessage = ({ data }: MessageEvent) => void heard.push(data);
  return () => JSON.stringify(heard);
}

const saidTo = (radio: ReturnType<typeof createMeshRadio>) => radio.read().messages.map(({ content }) => content);

test('two devices in range exchange public and direct messages', async () => {
  const { radio: ada } = openDevice(ADA, { incognito: false, profileName: 'Ada' });
  const { radio: bob } = openDevice(BOB, { profileName: 'Bob' });
  await until(() => expect(bob.read().peers).toEqual([{ peerID: ADA, nickname: 'Ada' }]));
  await until(() => expect(ada.read().peers).toEqual([{ peerID: BOB, nickname: 'anonb2b2' }]));

  await ada.send('  Anybody on this train?  ');
  await ada.send(' ');
  await until(() => expect(saidTo(bob)).toEqual(['Anybody on this train?']));
  expect(saidTo(ada)).toEqual(['Anybody on this train?']);

  await bob.sendPrivate(bob.read().peers[0]!, 'Coach 7');
  await until(() => expect(ada.read().directMessages.get(BOB)).toMatchObject([{ content: 'Coach 7', pubkey: BOB }]));
  expect(bob.read().directMessages.get(ADA)).toMatchObject([{ content: 'Coach 7', pubkey: BOB }]);
  expect(saidTo(ada)).toHaveLength(1);
});

test('incognito hides the user’s name, and send rejects if the radio cannot change the nickname', async () => {
  const heard = overhear();
  const { calls, radio } = openDevice(ADA, { profileName: 'Ada' });
  await until(() => expect(radio.read().started).toBe(true));
  await radio.send('First');
  await until(() => expect(heard()).toContain('First'));
  expect(heard()).not.toMatch(/Former name|"Ada"/);

  radio.want({ incognito: false });
  await radio.send('Second');
  await until(() => expect(heard()).toContain('Second'));
  expect(heard()).toContain('"Ada"');

  vi.spyOn(calls, 'setNickname').mockRejectedValue(new Error('Busy'));
  radio.want({ incognito: true });
  await expect(radio.send('Third')).rejects.toThrow('Bluetooth');
  expect(radio.read()).toMatchObject({ started: false, error: 'Busy' });
  expect(saidTo(radio)).toEqual(['First', 'Second']);
});

test('leave clears messages and peers, and stops a radio that is still starting', async () => {
  const { radio: bob } = openDevice(BOB, {});
  await until(() => expect(bob.read().started).toBe(true));
  const { calls, radio } = openDevice(ADA, {});
  const start = vi.spyOn(calls, 'start');
  await until(() => expect(start).toHaveBeenCalled());
  await bob.send('Hello');
  await radio.leave();
  expect(radio.read()).toMatchObject({ started: false, messages: [], peers: [], myPeerID: null });
  await until(() => expect(bob.read().peers).toEqual([]));
});

test('a radio that fails to start reports the error, and can be started again', async () => {
  const { calls, radio } = openDevice(ADA, { enabled: false });
  vi.spyOn(calls, 'start').mockRejectedValueOnce(new Error('No permission'));
  radio.want({ enabled: true });
  await until(() => expect(radio.read()).toMatchObject({ started: false, error: 'No permission' }));
  await radio.start();
  expect(radio.read()).toMatchObject({ started: true, error: null });
});
