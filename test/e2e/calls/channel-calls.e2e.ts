// Who is in a channel's call is seen by those outside it, and moderators can act on them there.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, joinVoice, openCallers, speakAsUnknown, unmute } from '../support/callers.ts';

describe('calls in the column of channels', needs('livekit-server'), () => {
  const { arrive, voice } = openCallers();
  const row = (page: Page, channel: string) =>
    page.locator('.group\\/row', { has: page.getByRole('link', { name: channel }) });
  const people = (page: Page, channel: string) => row(page, channel).getByRole('listitem');

  test('people are seen below the channel, and muted, moved and sent away from there', async () => {
    // Whoever finds the first broker dead goes to the second.
    voice().brokers[0].script({ dead: true });
    const [alice, owner, bob] = await Promise.all([arrive('alice'), arrive('owner'), arrive('bob')]);
    await alice.getByRole('link', { name: 'on-air' }).click();
    await people(bob, 'on-air').getByText('Alice').waitFor();

    const order = async (channel: string, name: string) => {
      await people(owner, channel).filter({ hasText: 'Alice' }).click({ button: 'right' });
      await owner.getByRole('menuitem', { name: 'Moderation' }).click();
      await owner.getByRole('menuitem', { name, exact: true }).click();
    };
    await order('on-air', 'Server mute');
    await order('on-air', 'Remove server mute');
    await order('on-air', 'Move to #workbench');
    await people(bob, 'workbench').getByText('Alice').waitFor();
    await expect.poll(() => people(bob, 'on-air').count()).toBe(0);
    await order('workbench', 'Disconnect from call');
    await expect.poll(() => people(bob, 'workbench').count()).toBe(0);
  });

  test('the page about the community tells who talks where, and leads there', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
    await joinVoice(alice);
    const openPulse = async (page: Page) => {
      await page.getByRole('link', { name: 'Feed' }).click();
      await page.getByRole('button', { name: 'Pulse' }).click();
      return page.getByRole('region', { name: 'Now' });
    };
    await (await openPulse(bob)).getByRole('button', { name: '1 in voice' }).click();
    await bob.getByRole('dialog').getByRole('button', { name: 'Join: on-air' }).click();
    await people(alice, 'on-air').getByText('Bob').waitFor();
    await (await openPulse(alice)).getByRole('button', { name: '2 in voice' }).waitFor();
  });

  test('whom moderators silence or send away can no longer be heard', async () => {
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    for (const page of [alice, bob]) {
      await joinVoice(page);
      await unmute(page);
    }
    const hears = (page: Page, ...names: readonly CallerName[]) => expect.poll(() => heardBy(page)).toEqual(names);
    /** Until his device knows that he may, it switches the microphone off again. */
    const speaksAgain = () =>
      expect
        .poll(async () => {
          if (await bob.getByRole('button', { name: 'Unmute microphone' }).first().isVisible()) await unmute(bob);
          return heardBy(alice);
        })
        .toEqual(['bob']);
    const act = async (name: string, dialog?: string) => {
      await people(owner, 'on-air').filter({ hasText: 'Bob' }).click({ button: 'right' });
      await owner.getByRole('menuitem', { name: 'Moderation' }).click();
      await owner.getByRole('menuitem', { name, exact: true }).click();
      if (dialog) await owner.getByRole('dialog').getByRole('button', { name: dialog, exact: true }).click();
    };
    await speakAsUnknown(bob);
    await hears(alice, 'bob');
    await act('Server mute');
    await hears(alice);
    await act('Remove server mute');
    await speaksAgain();
    await act('Time out', 'Time out');
    await hears(alice);
    await act('Remove timeout');
    await speaksAgain();
    await act('Kick', 'Kick member');
    await hears(alice);
    await bob.getByRole('button', { name: 'Leave call' }).waitFor({ state: 'detached' });
  });
});
