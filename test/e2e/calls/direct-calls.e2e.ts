// Two members call each other. The media server can't hear them.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, openCallers } from '../support/callers.ts';

describe('a call between two users', needs('livekit-server'), () => {
  const { arrive } = openCallers();
  const hears = (page: Page, ...names: readonly CallerName[]) =>
    expect.poll(() => heardBy(page), { timeout: 60_000 }).toEqual(names);
  const button = (page: Page, name: string) => page.getByRole('button', { name }).first();
  const ringing = (page: Page) => page.getByRole('dialog', { name: 'Incoming call' });
  const mark = (page: Page) => page.getByRole('img', { name: 'Voice call in progress' });

  /**
   * Opens direct messages, and the conversation with the last of `others`. All must have written to each other, because
   * calls from strangers don't ring.
   */
  async function meet(name: CallerName, ...others: readonly string[]): Promise<Page> {
    const page = await arrive(name);
    await page.getByRole('link', { name: /^Direct messages/ }).click();
    for (const other of others) {
      await button(page, 'New message').click();
      const field = page.getByRole('searchbox', { name: /^Search a name/ });
      await field.fill(other);
      await page
        .locator('main')
        .getByRole('button', { name: new RegExp(`^${other}`) })
        .waitFor();
      await field.press('Enter');
      const composer = page.getByRole('textbox', { name: new RegExp(`^Message ${other}`) });
      await composer.fill(`It is me, ${name}`);
      await composer.press('Enter');
    }
    return page;
  }

  test('rings on all devices of the other user, and continues on the one that accepts', async () => {
    const [alice, desk, laptop] = await Promise.all([meet('alice', 'Bob'), meet('bob', 'Alice'), meet('bob', 'Alice')]);
    await button(alice, 'Start voice call').click();
    await Promise.all([desk, laptop].map((page) => ringing(page).waitFor()));
    await laptop.reload();
    await ringing(laptop).waitFor({ timeout: 20_000 });
    await button(desk, 'Accept call').click();
    await ringing(laptop).waitFor({ state: 'hidden' });
    await Promise.all([hears(alice, 'bob'), hears(desk, 'alice')]);
    await mark(alice).waitFor();
    expect(await mark(laptop).count()).toBe(0);

    await button(desk, 'Leave call').click();
    await Promise.all([alice, desk].map((page) => mark(page).waitFor({ state: 'detached' })));

    await button(laptop, 'Start voice call').click();
    await button(alice, 'Decline call').click();
    await laptop.getByText('Call declined').waitFor();
    await mark(laptop).waitFor({ state: 'detached' });
  });

  test('rings after another incoming call that arrived at the same time', async () => {
    const [bob, alice, owner] = await Promise.all([
      meet('bob', 'Alice', 'Oona'),
      meet('alice', 'Bob'),
      meet('owner', 'Bob'),
    ]);
    await Promise.all([alice, owner].map((page) => button(page, 'Start voice call').click()));
    const names = [];
    for (const answer of ['Decline call', 'Accept call']) {
      names.push(
        await ringing(bob)
          .getByText(/^(Alice|Oona Vale)$/)
          .innerText(),
      );
      await button(bob, answer).click();
    }
    expect(names.toSorted()).toEqual(['Alice', 'Oona Vale']);
    await hears(bob, names[1] === 'Alice' ? 'alice' : 'owner');
  });

  test('connects two users who call each other at the same time, and is reported to a third caller', async () => {
    const [alice, bob, owner] = await Promise.all([
      meet('alice', 'Oona', 'Bob'),
      meet('bob', 'Alice'),
      meet('owner', 'Alice'),
    ]);
    // If the other person's call is already ringing, the same click answers it.
    const press = (page: Page) => page.locator('button[aria-label$="voice call"]').dispatchEvent('click');
    await Promise.all([alice, bob].map(press));
    await Promise.all([hears(alice, 'bob'), hears(bob, 'alice')]);
    await press(owner);
    await owner.getByText('On another call').waitFor();
    await alice.getByText('Missed call').waitFor();
  });
});
