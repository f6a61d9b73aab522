// For tests: the device of a user who runs a community, with screens that connect to its relays only.
import { onTestFinished } from 'vitest';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { AdminDevice } from './admin-device.fixture.ts';

interface SignedInSetup {
  /** Must be the same in all tests of a file, because the page only reads its login once. */
  readonly owner?: AdminDevice['owner'];
  /** The signed-in user, if it isn't the owner. */
  readonly member?: AdminDevice['owner'];
  /** Whether the community has ranked roles. */
  readonly hasRanks?: boolean;
}

/** For a single test. Can also be called in `beforeEach`. */
export async function openSignedInDevice(setup: SignedInSetup = {}): Promise<AdminDevice> {
  const { hasRanks = true, member, owner } = setup;
  const device = await AdminDevice.open(owner);
  onTestFinished(() => device.close());
  openScreens(device.socketClass);
  signIn(member ?? device.owner);
  await (hasRanks ? device.found() : device.foundWithoutRanks());
  return device;
}
