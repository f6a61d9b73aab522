// A short test in Firefox. It has its own driver, because Playwright can't control the system's Firefox.
import { launch, type Page } from 'puppeteer-core';
import { expect, inject, onTestFinished, test } from 'vitest';
import { findOnPath } from '../../on-path.ts';
import { needs, startServer } from '../../real-servers.ts';
import { openBrowser } from '../support/open-browser.ts';
import { member, signIn } from '../support/steps.ts';

/** Long, because other tests may keep the machine busy. */
const PATIENCE_MS = 90_000;

test(
  'a member can sign in, write and reload in Firefox, and play a voice message recorded in Chromium',
  needs('firefox-esr', 'pulseaudio'),
  async () => {
    // Both browsers start at the same time to save waiting. The voice message has been sent before
    // Firefox opens the program.
    const [page] = await Promise.all([openFirefox(), sendVoiceMessage()]);
    await page.goto(inject('network').app);
    await page.locator(named('Enter OSTREL')).click();
    await page.locator(named('Secret key or bunker URI')).fill(member('amara').nsec);
    await page.keyboard.press('Enter');
    await page.locator('a ::-p-text(antennas)').click();
    const text = `Greetings at ${Date.now()}`;
    await page.locator(named('Message #antennas')).fill(text);
    await page.keyboard.press('Enter');
    // A locator searches anew on each wait, so the same one serves before and after the reload.
    const written = page.locator(`article ::-p-text(${text})`);
    await written.wait();
    await page.reload();
    await written.wait();

    await page.locator(`article ${named('Play')}`).click();
    // Takes the furthest position of any audio element. Without one, Math.max() gives -Infinity,
    // so the poll simply goes on. A position above 1 second shows that the sound is really
    // running.
    const heardSecs = () => page.$$eval('audio', (all) => Math.max(...all.map(({ currentTime }) => currentTime)));
    await expect.poll(heardSecs).toBeGreaterThan(1);
  },
);

/**
 * Finds an element by its accessible name, through Puppeteer's own selector syntax. The constant
 * stands below the test, but it is set by the time the test runs.
 */
const named = (name: string) => `::-p-aria([name="${name}"])`;

/** Starts Firefox with a virtual sound device, because it doesn't play audio without one. */
async function openFirefox(): Promise<Page> {
  // The null sink is a sound device that plays to nowhere. The idle time of -1 keeps the server
  // alive while no client is connected, and the anonymous login on the loopback port lets Firefox
  // in without a cookie.
  const sound = await startServer('pulseaudio', ({ folder, port }) => ({
    args: [
      '-n',
      '--exit-idle-time=-1',
      '--use-pid-file=no',
      '--load=module-null-sink',
      `--load=module-native-protocol-tcp port=${port} listen=127.0.0.1 auth-anonymous=1`,
    ],
    env: { HOME: folder, XDG_RUNTIME_DIR: folder },
  }));
  // Vitest runs these handlers in reverse order, so Firefox is closed before the sound server that
  // it uses.
  onTestFinished(() => sound.close());
  const browser = await launch({
    browser: 'firefox',
    executablePath: findOnPath('firefox-esr')!,
    env: { ...process.env, HOME: sound.folder, PULSE_SERVER: `tcp:127.0.0.1:${sound.port}` },
  });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.setViewport({ width: 1280, height: 800 });
  page.setDefaultTimeout(PATIENCE_MS);
  return page;
}

/** Uses Chromium, and a channel with few messages. */
async function sendVoiceMessage(): Promise<void> {
  // The fake device supplies a generated sound, and the fake dialog grants the microphone without
  // a question.
  const browser = await openBrowser('--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream');
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ serviceWorkers: 'block' });
  await signIn(page, member('bob').nsec);
  await page.getByRole('link', { name: /^antennas/ }).click();
  await page.getByRole('button', { name: 'Voice message' }).click();
  const recorder = page.getByRole('group', { name: 'Voice message' });
  // Recording runs until the counter shows three seconds, which leaves enough to play past the one
  // second that the test waits for.
  await recorder.getByText('0:03').waitFor();
  await recorder.getByRole('button', { name: 'Send' }).click();
  await page.getByRole('article').getByRole('button', { name: 'Play' }).last().waitFor();
}
