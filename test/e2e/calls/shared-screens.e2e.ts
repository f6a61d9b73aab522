// Sharing a screen in a call. Others choose whether to watch it.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { joinVoice, openCallers } from '../support/callers.ts';

describe('a shared screen', needs('livekit-server'), () => {
  const { arrive } = openCallers();

  test('is sent in the chosen quality, and only to members who watch it', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
    await Promise.all([joinVoice(alice), joinVoice(bob)]);
    // Several elements may carry the same name, and an ambiguous locator would throw on click, so
    // the first is taken.
    const button = (page: Page, name: string) => page.getByRole('button', { name }).first();

    await button(alice, 'Share screen').click();
    await choose(alice, 'Resolution', '720p');
    // The stage behind the dialog changes its layout.
    await button(bob, 'Turn on camera').click();
    await alice.locator('video').first().waitFor();
    // Limited to the dialog, because the button that opened it has the same name.
    await alice.getByRole('dialog').getByRole('button', { name: 'Share screen' }).click();
    await button(bob, 'Watch stream').waitFor();
    // Bob's own camera is on by now, but it is outgoing video, and seenHeights counts incoming
    // video only. An empty list therefore means that Alice's screen isn't sent to him yet.
    expect(await seenHeights(bob)).toEqual([]);
    await button(bob, 'Watch stream').click();
    // Polled, because the stream needs time to start and one measurement covers just 1.5 seconds.
    await expect.poll(() => seenHeights(bob)).toEqual([720]);

    // Dialogs opened from a full-screen video must be visible there.
    await button(bob, 'View stream fullscreen').click();
    // Finds whichever element is full-screen at the moment. A dialog found through it must be its
    // descendant, and a browser shows nothing outside that element, apart from the top layer.
    const fullscreen = bob.locator(':fullscreen');
    await fullscreen.getByRole('button', { name: 'Audio settings' }).click();
    await bob.getByRole('button', { name: 'Record call…' }).click();
    const recorder = fullscreen.getByRole('dialog', { name: 'Record call' });
    await recorder.getByRole('button', { name: 'Start recording' }).click();
    await recorder.getByRole('button', { name: 'Stop recording' }).waitFor();
    await recorder.getByRole('button', { name: 'Close' }).click();
    // After the dialog is closed, the indicator must be clickable inside the full-screen element
    // too.
    await fullscreen.getByRole('button', { name: 'is recording this call' }).click({ trial: true });
    await fullscreen.getByRole('button', { name: 'Exit fullscreen' }).click();

    // A new codec requires the track to be published again. Viewers don't have to do anything.
    await button(alice, 'Screen share options').click();
    await alice.getByRole('menuitem', { name: 'Screen share quality' }).click();
    await choose(alice, 'Resolution', '1080p');
    await choose(alice, 'Encoder codec', 'H.264');
    await alice.getByRole('button', { name: 'Apply' }).click();
    await alice.getByText('1920×1080 at 30 FPS, 5 Mbps, H.264, full quality').waitFor();
    // Bob's page isn't touched between the two qualities, so the new height proves that he went on
    // watching by himself.
    await expect.poll(() => seenHeights(bob)).toEqual([1080]);

    await button(alice, 'Screen share options').click();
    await alice.getByRole('menuitem', { name: 'Stop sharing' }).click();
    // Once sharing ends, no frame counter rises any more, whether or not the old entry is still in
    // the statistics.
    await expect.poll(() => seenHeights(bob)).toEqual([]);
  });
});

/**
 * Names given as strings match parts of a label, so '720p' also finds an option with more text
 * around it. The text must fit just one option, or the click throws.
 */
async function choose(page: Page, field: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option }).click();
}

/** The heights of all videos that this page is currently decoding. */
async function seenHeights(page: Page): Promise<number[]> {
  // Frame counters only tell what was decoded in total, so two readings 1.5 seconds apart are
  // compared. A video that goes from 30 to 75 frames is listed; one that stays at 40 is not. A
  // video missing from the first reading counts from 0, so a newly published track is listed as
  // soon as it has frames.
  const before = await decodedPictures(page);
  await page.waitForTimeout(1_500);
  const now = await decodedPictures(page);
  return now
    .filter(({ id, frames }) => frames > (before.find((each) => each.id === id)?.frames ?? 0))
    .map(({ height }) => height);
}

const decodedPictures = (page: Page) =>
  page.evaluate(async () => {
    // Expects the page to keep its peer connections in a global list. Without that list, the
    // result is empty.
    const { connections = [] } = globalThis as unknown as { readonly connections?: RTCPeerConnection[] };
    // Connections that are closed or still being set up are left out, so their last counters can't
    // appear in the result.
    const open = connections.filter(({ connectionState }) => connectionState === 'connected');
    const reports = await Promise.all(open.map((connection) => connection.getStats()));
    // Each connection gives a report with entries of many types; they are merged into one list,
    // and incoming video is picked out. Before the first decoded frame, the counter and the height
    // may be absent and are taken as 0.
    return reports
      .flatMap((report) => [...(report as unknown as Map<string, RTCInboundRtpStreamStats>).values()])
      .filter(({ type, kind }) => type === 'inbound-rtp' && kind === 'video')
      .map(({ id, framesDecoded = 0, frameHeight = 0 }) => ({ id, frames: framesDecoded, height: frameHeight }));
  });
