import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { Room } from 'livekit-client';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { AudioRouteState } from '#src/core/native/ongoing-call.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { MediaRoomContext } from '../rooms/room-state.ts';
import { AudioSettingsMenu } from './audio-settings-menu.tsx';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });
afterEach(() => void vi.restoreAllMocks());

async function openMenu(...devices: readonly [kind: MediaDeviceKind, deviceId: string, label: string][]) {
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(
    devices.map(([kind, deviceId, label]) => ({ kind, deviceId, label }) as MediaDeviceInfo),
  );
  const openDevice = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  openDevice.mockRejectedValue(new DOMException('', 'NotAllowedError'));
  const room = new Room();
  await render(
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { staleTime: 60_000 } } })}>
      <MediaRoomContext value={room}>
        <AudioSettingsMenu />
      </MediaRoomContext>
    </QueryClientProvider>,
  );
  await page.getByRole('button', { name: 'Audio settings' }).click();
  return { room, openDevice };
}
const row = (name: string) => page.getByRole('radio', { name });

test('microphones without a label are numbered, and a hint asks for microphone access', async () => {
  await openMenu(['audioinput', 'a', ''], ['audioinput', 'b', ''], ['audiooutput', 'default', '']);
  await expect.element(row('Microphone 2')).toBeEnabled();
  await expect.element(row('Automatic')).toBeDisabled();
  await expect.element(page.getByText('Allow microphone access in browser settings.')).toBeVisible();
  await expect.element(page.getByText('Camera')).not.toBeInTheDocument();
});

test('a device connected while the menu was closed is listed when it opens again', async () => {
  await openMenu(['audioinput', 'a', 'Laptop']);
  await expect.element(row('Laptop')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(row('Laptop')).not.toBeInTheDocument();
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([
    { kind: 'audioinput', deviceId: 'b', label: 'Headset' } as MediaDeviceInfo,
  ]);
  await page.getByRole('button', { name: 'Audio settings' }).click();
  await expect.element(row('Headset')).toBeVisible();
});

test('a setting changed while the microphone is off applies when the microphone starts', async () => {
  const { openDevice, room } = await openMenu();
  await page.getByRole('switch', { name: 'Echo cancellation' }).click();
  await room.localParticipant.createTracks({ audio: true }).catch(() => {}); // the microphone can't be opened here
  expect(openDevice).toHaveBeenLastCalledWith(
    expect.objectContaining({ audio: expect.objectContaining({ echoCancellation: false, noiseSuppression: true }) }),
  );
});

test('on Android the menu lists the phone’s audio routes, and reports an unavailable one', async () => {
  let state: AudioRouteState = {
    supported: true,
    routes: [
      { id: '1', type: 'bluetooth', name: ' ' },
      { id: '2', type: 'wired', name: 'h2w' },
      { id: '3', type: 'dock', name: 'Kitchen' },
    ],
    active: '2',
  };
  const phone = installPhoneShell('android', {
    SarvikCall: {
      listRoutes: () => state,
      selectRoute: ({ id }: { id: string }) => {
        if (id === '1') return { ok: false };
        state = { ...state, active: id };
        return { ok: true };
      },
    },
  });
  try {
    await openMenu(['audioinput', 'a', 'Desk'], ['videoinput', 'b', 'Back camera']);
    await expect.element(row('Wired headset')).toBeChecked();
    await expect.element(row('Back camera')).toBeVisible();
    await expect.element(row('Desk')).not.toBeInTheDocument();
    await row('Bluetooth').click();
    await expect
      .poll(() => toast)
      .toHaveBeenCalledWith(
        expect.objectContaining({ title: "Couldn't switch output", description: 'Bluetooth is no longer available.' }),
      );
    phone.emit('SarvikCall', 'routesChanged', { ...state, routes: state.routes.slice(1), active: '3' });
    await expect.element(row('Kitchen')).toBeChecked();
    await expect.element(row('Bluetooth')).not.toBeInTheDocument();
  } finally {
    phone.remove();
  }
});
