import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { readPushToTalkSettings } from '#src/calls/controls/push-to-talk.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { DesktopShellBridge, PushToTalkBinding, PushToTalkStatus } from '#src/core/desktop/types.ts';
import {
  loadVoiceProcessing,
  preferredMicId,
  saveVoiceProcessing,
  setPreferredDevice,
} from '#src/core/voice-preferences.ts';
import { VoiceSettings } from './voice-settings.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  localStorage.clear();
});

async function show(settings = settingsOf()) {
  await render(
    <QueryClientProvider client={new QueryClient()}>
      <AppContext value={settings}>
        <VoiceSettings />
      </AppContext>
    </QueryClientProvider>,
  );
  return settings;
}

const device = (kind: MediaDeviceKind, deviceId: string, label = '') => ({ kind, deviceId, label }) as MediaDeviceInfo;

test('unnamed microphones are numbered, and the system default is listed first', async () => {
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([
    device('audioinput', 'default', 'Default'),
    device('audioinput', 'desk'),
    device('audioinput', 'headset', 'Headset'),
    device('audiooutput', 'wall', 'Wall'),
  ]);
  setPreferredDevice('audioinput', 'unplugged');
  await show();
  await expect.element(page.getByRole('combobox', { name: 'Microphone' })).toHaveTextContent('System default');
  await page.getByRole('combobox', { name: 'Microphone' }).click();
  await expect.element(page.getByRole('option', { name: 'Headset' })).toBeVisible();
  const names = page
    .getByRole('option')
    .elements()
    .map(({ textContent }) => textContent);
  expect(names).toEqual(['System default', 'Microphone 1', 'Headset']);
  await page.getByRole('option', { name: 'Headset' }).click();
  expect(preferredMicId()).toBe('headset');
  await page.getByRole('combobox', { name: 'Microphone' }).click();
  await page.getByRole('option', { name: 'System default' }).click();
  expect(preferredMicId()).toBeUndefined();
});

test('the meter shows the microphone’s level, and stopping the test closes the microphone', async () => {
  // Browsers don't play sound before the user has interacted with the page.
  await userEvent.click(document.body);
  const context = new AudioContext();
  const microphone = context.createMediaStreamDestination();
  const voice = new OscillatorNode(context);
  voice.connect(new GainNode(context, { gain: 0.2 })).connect(microphone);
  voice.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone.stream);
  await show();
  await page.getByRole('button', { name: 'Test mic' }).click();
  // 0.2 / √2 × 3 of 16 segments
  await expect.element(page.getByRole('meter')).toHaveAttribute('aria-valuenow', '7');
  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.element(page.getByRole('meter')).toHaveAttribute('aria-valuenow', '0');
  expect(microphone.stream.getAudioTracks()[0]?.readyState).toBe('ended');
  await context.close();
});

test.each([
  ['the browser', 'granted', 'Microphone access denied. Allow it in your browser to test.'],
  ['the system', 'denied', 'Microphone access is turned off for apps in your system settings.'],
])('the microphone test shows an error if %s denies access', async (_, access, text) => {
  let isOpen = false;
  vi.stubGlobal('sarvikDesktop', {
    isDesktop: true,
    getMicAccessStatus: async () => (isOpen ? access : 'granted'),
  } satisfies DesktopShellBridge);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', 'NotAllowedError'));
  await show();
  isOpen = true;
  await page.getByRole('button', { name: 'Test mic' }).click();
  await expect.element(page.getByText(text)).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Test mic' })).toBeVisible();
});

test('a voice switch keeps settings that a call has changed meanwhile', async () => {
  await show();
  saveVoiceProcessing({ ...loadVoiceProcessing(), noiseSuppression: false });
  await page.getByRole('switch', { name: 'Echo cancellation' }).click();
  expect(loadVoiceProcessing()).toMatchObject({ echoCancellation: false, noiseSuppression: false });
});

test('a pressed key becomes the push-to-talk shortcut and is registered with the desktop shell', async () => {
  const bindings: (PushToTalkBinding | null)[] = [];
  let report: (status: PushToTalkStatus) => void = () => {};
  vi.stubGlobal('sarvikDesktop', {
    isDesktop: true,
    configurePushToTalk: async (binding) => {
      bindings.push(binding);
      return { supported: true, backend: 'x11', bindingLabel: binding?.label ?? null };
    },
    onPushToTalkStatus: (listener) => {
      report = listener;
      return () => {};
    },
  } satisfies DesktopShellBridge);
  await show();
  await page.getByRole('switch', { name: 'Enable push to talk' }).click();
  await expect.element(page.getByText('Ready globally: Caps Lock')).toBeVisible();

  const key = (name: string) => page.getByRole('button', { name, exact: true });
  await key('Caps Lock').click();
  await userEvent.keyboard('{Escape}');
  await key('Caps Lock').click();
  await userEvent.keyboard('{Control>}k{/Control}');
  await expect.element(page.getByText('Ready globally: Ctrl + K')).toBeVisible();
  await key('Ctrl + K').click();
  await userEvent.keyboard('{Shift}');
  await expect.element(page.getByText('Ready globally: Left Shift')).toBeVisible();
  expect(bindings.map((binding) => binding?.label)).toEqual([undefined, 'Caps Lock', 'Ctrl + K', 'Left Shift']);

  report({ supported: false, backend: null, bindingLabel: null, reason: 'Another program has it.' });
  await expect.element(page.getByText('Another program has it.')).toBeVisible();
  await page.getByRole('switch', { name: 'Enable push to talk' }).click();
  await expect.element(page.getByText('Hold this shortcut to transmit')).toBeVisible();
  expect(bindings.at(-1)).toBeNull();
  expect(readPushToTalkSettings()).toMatchObject({ enabled: false, binding: { code: 'ShiftLeft' } });
});

test('a push-to-talk shortcut managed by the desktop is changed in its system settings', async () => {
  vi.stubGlobal('sarvikDesktop', {
    isDesktop: true,
    configurePushToTalk: async () => ({ supported: true, backend: 'portal', bindingLabel: null }),
    openPushToTalkSystemSettings: async () => false,
  } satisfies DesktopShellBridge);
  await show();
  await page.getByRole('button', { name: 'Set system shortcut' }).click();
  await expect.element(page.getByText('Your desktop could not open its global-shortcut settings.')).toBeVisible();
});

test('the address of a voice server is validated and its reachability is shown', async () => {
  const ask = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    const isUp = url === 'https://voice.example/.well-known/tavrine/av';
    return new Response(null, { status: isUp ? 204 : 404 });
  });
  const settings = await show();
  await expect.element(page.getByText('No voice server reachable')).toBeVisible();
  const field = page.getByRole('textbox', { name: 'Voice server' });
  await field.fill('wss://Voice.EXAMPLE/');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Voice server reachable: https://voice.example')).toBeVisible();
  expect(settings.getConfig().preferredVoiceServer).toBe('wss://Voice.EXAMPLE');

  ask.mockClear();
  await field.fill('http://voice.example');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Not a valid server address.')).toBeVisible();
  expect(ask).not.toHaveBeenCalledWith(expect.stringContaining('http://'), expect.anything());

  settings.updateConfig((config) => ({ ...config, preferredVoiceServer: 'voice.example' }));
  await expect.element(field).toHaveValue('voice.example');
});
