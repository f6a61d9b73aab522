// For tests: group servers, and devices with an open group. Everything is closed at the end of the test.
import { expect, onTestFinished, vi } from 'vitest';
import type { Release } from '#src/core/contracts/release.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { type GroupServers, startGroupServers } from '../../../test/network/groups/group-servers.ts';
import { startMediaServer } from '../../../test/network/media-server.ts';
import type * as GroupDevices from './group-device.fixture.tsx';

export const SOON = { interval: 20 };

export async function startServers(): Promise<GroupServers> {
  const media = await startMediaServer();
  onTestFinished(() => media.close());
  const servers = await startGroupServers({ media });
  onTestFinished(() => servers.close());
  openScreens();
  return servers;
}

interface Opened {
  readonly screen: { readonly isLoading: boolean };
  readonly close: Release;
}

/** Opens a group on the device with this name and waits until it is loaded. */
export async function openOn<Device extends Opened>(
  name: string,
  open: (devices: typeof GroupDevices) => Device,
): Promise<Device> {
  startAs(name);
  const devices = await import('./group-device.fixture.tsx');
  await (await import('#src/dm/snapshots/snapshots-ready.ts')).snapshotsReady();
  await loadPageParts();
  const device = open(devices);
  onTestFinished(device.close);
  await vi.waitFor(() => expect(device.screen.isLoading).toBe(false), SOON);
  return device;
}
