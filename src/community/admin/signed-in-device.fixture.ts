// For tests: the device of somebody who runs a community, with screens that reach its relays and nothing else.
import { onTestFinished, vi } from 'vitest';
import { signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { AdminDevice } from './admin-device.fixture.ts';

/** For one test, which shows screens of the owner, or of `member`. */
export async function openSignedInDevice(member?: AdminDevice['owner']): Promise<AdminDevice> {
  const device = await AdminDevice.open();
  onTestFinished(async () => {
    vi.unstubAllGlobals();
    await device.close();
  });
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', device.socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  signIn(member ?? device.owner);
  await device.found();
  return device;
}
