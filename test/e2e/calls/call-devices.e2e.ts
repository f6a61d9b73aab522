// Changing the microphone, the speaker and volumes during a call.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { DesktopShellBridge } from '#src/core/desktop/types.ts';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, joinVoice, openCallers, unmute } from '../support/callers.ts';

describe('audio in a call', needs('livekit-server'), () => {
  const { arrive } = openCallers();
  const hears = (page: Page, ...names: readonly CallerName[]) =>
    expect.poll(() => heardBy(page), { timeout: 60_000 }).toEqual(names);
  const openSettings = (page: Page) => page.getByRole('button', { name: 'Audio settings' }).first().click();

  test('devices, filters and volumes can be changed without interrupting the call', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
    for (const page of [alice, bob]) await joinVoice(page);
    await unmute(alice);
    await hears(bob, 'alice');
    expect(await sentSound(alice)).toMatchObject({ echoCancellation: false, noiseSuppression: false });

    await openSettings(alice);
    await alice.getByRole('radio', { name: 'Fake Audio Input 2' }).click();
    await expect.poll(() => sentSound(alice)).toMatchObject({ label: 'Fake Audio Input 2' });
    const chosen = await sentSound(alice);
    await alice.getByRole('switch', { name: 'Echo cancellation' }).click();
    await expect.poll(() => sentSound(alice)).toEqual({ ...chosen, echoCancellation: true });
    const cancelNoise = alice.getByRole('switch', { name: 'Noise cancellation' });
    await cancelNoise.click();
    // The filter's output track doesn't have the name of a device.
    await expect.poll(() => sentSound(alice)).not.toMatchObject({ label: 'Fake Audio Input 2' });
    await hears(bob, 'alice');
    await cancelNoise.click();
    await expect.poll(() => sentSound(alice)).toEqual({ ...chosen, echoCancellation: true });
    await hears(bob, 'alice');

    await openSettings(bob);
    const volume = bob.getByRole('slider', { name: 'Volume for Alice' });
    const loudness = async () => (await played(bob)).loudness;
    await expect.poll(loudness).toBeGreaterThan(0.05);
    const asSent = await loudness();
    await volume.fill('2');
    await expect.poll(loudness).toBeGreaterThan(1.5 * asSent);
    await volume.fill('0');
    await expect.poll(loudness).toBeLessThan(0.001);
    await bob.getByRole('button', { name: 'Unmute user' }).click();
    await expect.poll(loudness).toBeGreaterThan(0.5 * asSent);

    await bob.getByRole('radio', { name: 'Fake Audio Output 2' }).click();
    await expect.poll(async () => (await played(bob)).speakers).toContain('Fake Audio Output 2');
    await expect.poll(loudness).toBeGreaterThan(0.5 * asSent);
  });

  test('push to talk transmits while the key is held, until the user unmutes the microphone', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
    await alice.evaluate(installShell);
    for (const page of [alice, bob]) await joinVoice(page);
    const hold = (isHeld: boolean) =>
      alice.evaluate((held) => (globalThis as unknown as Shell).holdKey?.(held), isHeld);
    await alice.waitForFunction(() => (globalThis as unknown as Shell).holdKey !== undefined);
    await hold(true);
    await hears(bob, 'alice');
    await hold(false);
    await hears(bob);
    await alice.getByRole('button', { name: 'Hold F8 to talk' }).first().click();
    await unmute(alice);
    await hears(bob, 'alice');
    expect(await alice.evaluate(() => (globalThis as unknown as Shell).holdKey)).toBeUndefined();
  });
});

interface Shell {
  holdKey: ((isHeld: boolean) => void) | undefined;
}

function installShell(): void {
  const page = globalThis as unknown as Shell & { sarvikDesktop: DesktopShellBridge };
  page.sarvikDesktop = {
    isDesktop: true,
    configurePushToTalk: async (binding) => ({
      supported: true,
      backend: 'x11',
      bindingLabel: binding?.label ?? null,
    }),
    setPushToTalkActive: async () => true,
    onPushToTalkState: (listener) => {
      page.holdKey = listener;
      return () => {
        page.holdKey = undefined;
      };
    },
  };
  const binding = { code: 'F8', label: 'F8', altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
  localStorage.setItem('ostrel:push-to-talk', JSON.stringify({ enabled: true, binding }));
}

/** The track that the page sends as its microphone. */
const sentSound = (page: Page) =>
  page.evaluate(() => {
    const { connections = [] } = globalThis as unknown as { connections?: RTCPeerConnection[] };
    const track = connections
      .filter(({ connectionState }) => connectionState === 'connected')
      .flatMap((connection) => connection.getSenders())
      .map((sender) => sender.track)
      .find((sent) => sent?.kind === 'audio' && sent.readyState === 'live');
    if (!track) return undefined;
    const { deviceId, echoCancellation, noiseSuppression } = track.getSettings();
    return { label: track.label, deviceId, echoCancellation, noiseSuppression };
  });

type Outputs = ReadonlyMap<AudioContext, AnalyserNode>;

/** The volume of the page's audio output as a root mean square, and the speakers that play it. */
const played = (page: Page) =>
  page.evaluate(async () => {
    const { outputs } = globalThis as unknown as { outputs: Outputs };
    const devices = await navigator.mediaDevices.enumerateDevices();
    const running = [...outputs].filter(([{ state }]) => state === 'running');
    const loudness = running.map(([, output]) => {
      const samples = new Float32Array(output.fftSize);
      output.getFloatTimeDomainData(samples);
      return Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);
    });
    const sinks = running.map(([context]) => (context as { sinkId?: unknown }).sinkId);
    return {
      loudness: Math.max(0, ...loudness),
      speakers: devices
        .filter(({ kind, deviceId }) => kind === 'audiooutput' && sinks.includes(deviceId))
        .map(({ label }) => label),
    };
  });
