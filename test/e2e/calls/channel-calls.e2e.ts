// The channel list shows who is in a channel's call, and moderators can act on them there.
import type { Locator, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, joinVoice, openCallers, publishVoiceAs, unmute } from '../support/callers.ts';

describe('calls in the channel list', needs('livekit-server'), () => {
  const { arrive, voice } = openCallers();
  const row = (page: Page, channel: string) =>
    page.locator('.group\\/row', { has: page.getByRole('link', { name: channel }) });
  const people = (page: Page, channel: string) => row(page, channel).getByRole('listitem');

  test('the channel list shows participants, whom moderators can mute, move and disconnect', async () => {
    // If the first broker is dead, everybody uses the second.
    voice().brokers[0].script({ dead: true });
    const [alice, owner, bob] = await Promise.all([arrive('alice'), arrive('owner'), arrive('bob')]);
    await alice.getByRole('link', { name: 'on-air' }).click();
    await people(bob, 'on-air').getByText('Alice').waitFor();

    const order = async (channel: string, name: string) => {
      await people(owner, channel).filter({ hasText: 'Alice' }).click({ button: 'right' });
      await owner.getByRole('dialog').getByRole('button', { name, exact: true }).click();
    };
    await order('on-air', 'Server mute');
    await order('on-air', 'Remove server mute');
    await order('on-air', 'Move to #workbench');
    await people(bob, 'workbench').getByText('Alice').waitFor();
    await expect.poll(() => people(bob, 'on-air').count()).toBe(0);
    await order('workbench', 'Disconnect from call');
    await expect.poll(() => people(bob, 'workbench').count()).toBe(0);
  });

  test('a member can join a call, write messages and leave it by keyboard without losing the focus', async () => {
    const page = await arrive('alice');
    const { keyboard } = page;
    const button = (name: string) => page.getByRole('button', { name, exact: true }).first();
    const goTo = async (target: Locator, key: 'Tab' | 'Shift+Tab') => {
      const isThere = () => target.evaluate((element) => element === document.activeElement);
      await expect.poll(async () => (await isThere()) || keyboard.press(key), { interval: 10 }).toBe(true);
    };
    const open = async (target: Locator, key: 'Tab' | 'Shift+Tab') => {
      await goTo(target, key);
      await keyboard.press('Enter');
    };
    const focusIsOn = (target: Locator) => target.and(page.locator(':focus')).waitFor();
    const write = async (text: string) => {
      await keyboard.type(text);
      await keyboard.press('Enter');
    };

    await focusIsOn(page.getByRole('textbox', { name: 'Message #Chat' }));
    await page.evaluate(noteLostKeys);
    await open(page.getByRole('link', { name: /^on-air/ }), 'Shift+Tab');
    await button('Leave call').waitFor();
    await open(page.getByRole('link', { name: /^antennas/ }), 'Shift+Tab');
    await goTo(page.getByRole('textbox', { name: 'Message #antennas' }), 'Tab');
    await write('I am in a call.');
    await page.getByRole('article').filter({ hasText: 'I am in a call.' }).waitFor();

    await open(page.getByRole('link', { name: /^how-to/ }), 'Shift+Tab');
    await open(button('New post'), 'Tab');
    await focusIsOn(page.getByRole('textbox', { name: 'Post title' }));
    await keyboard.type('Talking while writing');
    await goTo(page.getByRole('textbox', { name: 'Write your post' }), 'Tab');
    await keyboard.type('It works.');
    await open(button('Post'), 'Tab');
    const post = page.getByRole('article', { name: 'Talking while writing' });
    await open(post.getByRole('button', { name: /Talking/ }), 'Tab');
    await open(button('Add a comment'), 'Tab');
    await focusIsOn(page.getByRole('textbox', { name: 'Add a comment' }));
    await write('So does this.');
    await page.getByRole('article').filter({ hasText: 'So does this.' }).waitFor();
    await open(button('Leave call'), 'Shift+Tab');
    await button('Leave call').waitFor({ state: 'detached' });
    await keyboard.press('Tab');
    expect(await page.evaluate(() => (globalThis as { lostKeys?: string[] }).lostKeys)).toEqual([]);
  });

  test('the Pulse page shows how many members are in calls, and lets others join', async () => {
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

  test('a member who is muted, timed out, kicked or denied by a moderator can no longer be heard', async () => {
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    for (const page of [alice, bob]) {
      await joinVoice(page);
      await unmute(page);
    }
    const hears = (page: Page, ...names: readonly CallerName[]) => expect.poll(() => heardBy(page)).toEqual(names);
    /** Until his device knows that he may speak, it mutes the microphone again. */
    const speaksAgain = () =>
      expect
        .poll(async () => {
          if (await bob.getByRole('button', { name: 'Unmute microphone' }).first().isVisible()) await unmute(bob);
          return heardBy(alice);
        })
        .toEqual(['bob']);
    const act = async (name: string, dialog?: string) => {
      await people(owner, 'on-air').filter({ hasText: 'Bob' }).click({ button: 'right' });
      await owner.getByRole('dialog').getByRole('button', { name, exact: true }).click();
      if (dialog) await owner.getByRole('dialog').getByRole('button', { name: dialog, exact: true }).click();
    };
    for (const source of ['unknown', 'camera'] as const) await publishVoiceAs(bob, source);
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

    await owner
      .getByRole('link', { name: /^on-air/ })
      .first()
      .click({ button: 'right' });
    await owner.getByRole('menuitem', { name: 'Permissions' }).click();
    const joining = owner.getByRole('dialog', { name: 'Permissions' }).getByRole('radiogroup', { name: 'Join calls' });
    await joining.getByRole('radio', { name: 'Deny' }).click();
    await owner.getByRole('dialog', { name: 'Permissions' }).getByRole('button', { name: 'Save' }).click();
    await alice.getByText('You may no longer join calls in #on-air.').waitFor();
    await expect.poll(() => alice.getByRole('button', { name: 'Leave call' }).count()).toBe(0);
  });
});

/** Records key presses that no element received, and which element had the focus before. */
function noteLostKeys(): void {
  const lostKeys: string[] = [];
  let place: Element | null = null;
  Object.assign(globalThis, { lostKeys });
  document.addEventListener('focusin', ({ target }) => {
    place = target as Element;
  });
  const note = ({ key }: KeyboardEvent) => {
    if (document.activeElement === document.body) lostKeys.push(`${key}, after ${place?.outerHTML.slice(0, 200)}`);
  };
  document.addEventListener('keydown', note, true);
}
