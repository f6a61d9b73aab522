// A member records a call. Only members who agree are recorded, and nothing is lost when the page is closed.
import { readFile } from 'node:fs/promises';
import type { Download, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { ban, joinVoice, openCallers, TONES, unmute, visit } from '../support/callers.ts';

describe('a recorded call', needs('livekit-server'), () => {
  const { arrive } = openCallers({ isClosed: true });

  test('contains only members who agree, continues after a ban, and is recovered after the page closed', async () => {
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    // Alice and Bob both speak, and the owner joins later without being unmuted. Since Bob opts
    // out before the recording starts, Alice's is the one voice left to record.
    for (const page of [alice, bob]) {
      await joinVoice(page);
      await unmute(page);
    }
    await openSoundMenu(bob);
    await bob.getByRole('switch', { name: "Don't record me" }).click();
    await joinVoice(owner);

    await startRecording(owner);
    await alice.getByText('is recording this call').first().waitFor();
    await owner.getByText('1 voice', { exact: true }).waitFor();
    await owner.keyboard.press('Escape');
    await alice.getByRole('button', { name: 'Settings', exact: true }).click();
    await alice.getByRole('dialog', { name: 'Settings' }).waitFor();
    // Checked twice: here with the settings dialog open, and again after a visit to another page.
    // In both places the indicator must stay reachable.
    await seesRecording(alice);
    await visit(alice, '/discover');
    await alice.getByRole('searchbox', { name: 'Search themes…' }).waitFor();
    await seesRecording(alice);
    // The others continue in a new room with new keys.
    await ban(owner, 'Bob');
    await bob.getByRole('button', { name: 'Leave call' }).waitFor({ state: 'detached' });
    // A locator is evaluated anew on each use. This one first proves that the text is absent, and
    // after the stop that it appears.
    const stopped = alice.getByText('stopped recording').first();
    // The wait has to fail. If the ban had ended the recording, the text would show up within 8
    // seconds and the promise would resolve. Matching 'Timeout' keeps other errors from counting
    // as success.
    await expect(stopped.waitFor({ timeout: 8_000 })).rejects.toThrow('Timeout');
    await owner.getByRole('button', { name: 'is recording this call' }).first().click();
    // The listener is registered before the click, because a download that starts at once would
    // otherwise be missed.
    const [download] = await Promise.all([
      owner.waitForEvent('download'),
      owner.getByRole('button', { name: 'Stop recording' }).click(),
    ]);
    expect(download.suggestedFilename()).toMatch(/ - Alice\.flac$/);
    // A precision of -1 allows a difference of less than 5 Hz (10¹ / 2).
    expect(await pitchOf(download, alice)).toBeCloseTo(TONES.alice, -1);
    await stopped.waitFor();

    await startRecording(owner);
    await owner.getByText('1 voice', { exact: true }).waitFor();
    // pitchOf reads audio from 1.25 s before the end, so the recording must be longer than that
    // when the page closes.
    await owner.waitForTimeout(3_000);
    // Taken before the page closes. The next page opens in the same context and so shares its
    // storage, where a recording can outlive its page.
    const device = owner.context();
    await owner.close();
    const next = await device.newPage();
    const recovered = next.waitForEvent('download');
    await next.goto(new URL('/', alice.url()).href);
    await next.getByRole('textbox').first().click();
    expect(await pitchOf(await recovered, alice)).toBeCloseTo(TONES.alice, -1);
  });
});

/** The recording indicator and the call's buttons aren't covered. */
async function seesRecording(page: Page): Promise<void> {
  for (const name of ['is recording this call', 'Mute microphone', 'Leave call']) {
    // A trial click does all the checks of a real one, including whether another element would
    // receive the pointer, but doesn't press the button.
    await page.getByRole('button', { name }).first().click({ trial: true });
  }
}

const openSoundMenu = (page: Page) => page.getByRole('button', { name: 'Audio settings' }).first().click();

async function startRecording(page: Page): Promise<void> {
  // If the button is already visible, the dialog is open and the menu steps are skipped. isVisible
  // answers at once, without waiting.
  if (!(await page.getByRole('button', { name: 'Start recording' }).isVisible())) {
    await openSoundMenu(page);
    await page.getByRole('button', { name: 'Record call…' }).click();
  }
  await page.getByRole('button', { name: 'Start recording' }).click();
}

/** The pitch of the recording's last second, as decoded by a browser. */
async function pitchOf(download: Download, page: Page): Promise<number> {
  // The page can't read files of the test process, and arguments of evaluate are serialised, so
  // the bytes travel as base64 text.
  const file = await readFile(await download.path(), 'base64');
  return page.evaluate(async (content) => {
    const bytes = Uint8Array.from(atob(content), (letter) => letter.charCodeAt(0));
    // Decoding resamples to the context's rate, so the 48,000 samples per second used below hold
    // for any file. Nothing is rendered, so a length of one sample is enough.
    const audio = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(bytes.buffer);
    // From 1.25 s to 0.25 s before the end: 48,000 samples that leave out the very end of the
    // recording.
    const last = audio.getChannelData(0).slice(-60_000, -12_000);
    // Each wave starts where the signal rises from zero or below to above it. The first sample has
    // no predecessor; the 1 in its place keeps it from counting as a start.
    const starts = [...last.keys()].filter((at) => last[at]! > 0 && (last[at - 1] ?? 1) <= 0);
    // slice(1) shifts the list by one, so starts[index] is the start before. Starts at 10, 119 and
    // 228 give waves of 109 and 109 samples, and 48,000 / 109 is about 440 Hz. Without two starts
    // the result is NaN, which matches no pitch.
    const waves = starts.slice(1).map((start, index) => start - starts[index]!);
    // The median, because a busy machine leaves gaps in the tone.
    return 48_000 / waves.toSorted((a, b) => a - b)[Math.floor(waves.length / 2)]!;
  }, file);
}
