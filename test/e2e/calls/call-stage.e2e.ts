// What members see of each other in a call, on whichever page they are.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { heardBy, joinVoice, openCallers, unmute } from '../support/callers.ts';
import { PHONE } from '../support/member-pages.ts';

describe('the stage of a call', needs('livekit-server'), () => {
  const { arrive } = openCallers();
  const press = (page: Page, name: string) => page.getByRole('button', { name }).first().click();
  /** The widths of all videos that are playing. */
  const pictures = (page: Page) =>
    page.evaluate(() =>
      [...document.querySelectorAll('video')].filter(({ paused }) => !paused).map((v) => v.videoWidth),
    );

  test('keeps the video visible on other pages, and silences a muted member even if muting fails', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob', PHONE)]);
    await bob.getByRole('button', { name: 'Back to channels' }).tap();
    await Promise.all([joinVoice(alice), joinVoice(bob)]);
    const stage = alice.getByRole('region', { name: 'Call' });
    const keyboardIsOn = (name: string) =>
      expect
        .poll(() => alice.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent))
        .toBe(name);
    // On another page the call is in a small window, from which it moves back into its channel.
    await alice.getByRole('link', { name: 'Chat', exact: true }).click();
    await alice.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    await stage.getByRole('button', { name: 'Return to call' }).waitFor();
    await stage.getByRole('button', { name: 'Turn on camera' }).press('Enter');
    await keyboardIsOn('Turn off camera');
    await alice.goBack();
    await stage.getByRole('button', { name: 'Hide video' }).waitFor();
    await keyboardIsOn('Turn off camera');
    await stage.getByRole('button', { name: 'Hide video' }).press('Enter');
    await keyboardIsOn('Show video');

    // A phone has no room for video beside the conversation.
    const theater = bob.getByRole('dialog', { name: 'Call' });
    await theater.waitFor();
    await expect.poll(() => pictures(bob)).toContainEqual(expect.toSatisfy((width: number) => width > 100));
    await bob.keyboard.press('Escape');
    await theater.waitFor({ state: 'hidden' });

    await bob.getByRole('button', { name: 'Back to channels' }).tap();
    const small = bob.getByRole('region', { name: 'Call' });
    await small.getByRole('button', { name: 'Return to call' }).waitFor();
    await expect.poll(() => pictures(bob)).toHaveLength(1);
    await press(bob, 'Return to call');
    await bob.getByRole('separator', { name: 'Resize call pane' }).waitFor();

    // The open reactions block everything else on the page.
    const reactions = bob.getByRole('dialog', { name: 'Reactions' });
    await bob.getByRole('button', { name: 'Reactions' }).tap();
    await reactions.waitFor();
    await bob.getByRole('button', { name: 'Raise hand', includeHidden: true }).tap({ force: true });
    await bob.getByRole('button', { name: 'Lower hand' }).waitFor();
    await reactions.waitFor({ state: 'hidden' });

    await unmute(alice);
    await expect.poll(() => heardBy(bob)).toEqual(['alice']);
    await alice.evaluate(() =>
      Object.defineProperty(MediaStreamTrack.prototype, 'enabled', {
        set() {
          throw new Error('The device does not answer.');
        },
      }),
    );
    await press(alice, 'Mute microphone');
    await expect.poll(() => heardBy(bob)).toEqual([]);
    await alice.getByRole('button', { name: 'Unmute microphone' }).first().waitFor();
  });
});
