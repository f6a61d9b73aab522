// For tests: the device of somebody who runs a community, with screens that reach its relays and nothing else.
import { onTestFinished } from 'vitest';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { AdminDevice } from './admin-device.fixture.ts';

interface SignedInSetup {
  /** The same in all tests of a file, since the page reads its login once. */
  readonly owner?: AdminDevice['owner'];
  /** Who looks at the screens, when it is not the owner. */
  readonly member?: AdminDevice['owner'];
  /** Communities had none at first. */
  readonly hasRanks?: boolean;
}

/** For one test, also from what runs before each. */
export async function openSignedInDevice(setup: SignedInSetup = {}): Promise<AdminDevice> {
  const { hasRanks = true, member, owner } = setup;
  const device = await AdminDevice.open(owner);
  onTestFinished(() => device.close());
  openScreens(device.socketClass);
  signIn(member ?? device.owner);
  await (hasRanks ? device.found() : device.foundWithoutRanks());
  return device;
}
