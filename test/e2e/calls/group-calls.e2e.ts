// Members of a relay group talk in its media room. The relay itself issues the access tokens.
import type { Page } from 'playwright-core';
import { describe, expect, inject, test } from 'vitest';
import { encodeRelayForRoute } from '#src/core/config/relay-url.ts';
import { needs } from '../../real-servers.ts';
import { heardBy, openCallers, unmute } from '../support/callers.ts';
import { signServers } from '../support/set-servers.ts';

describe('a call in a relay group', needs('livekit-server'), () => {
  const { arrive, relays } = openCallers();

  async function openGroup(page: Page): Promise<void> {
    const { app, groups } = inject('network');
    await page.goto(`${app}/s/${encodeRelayForRoute(groups.relay)}/night-watch`);
  }
  const people = (page: Page) => page.getByRole('complementary').first().getByRole('list', { name: '2 in voice' });

  test('lets members hear each other, and shows its participants to other members', async () => {
    const names = ['alice', 'bob', 'owner'] as const;
    const lists = names.map((name) => signServers(name, [inject('network').groups.relay]));
    for (const relay of relays()) relay.add(...lists);
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    await openGroup(owner);
    for (const page of [alice, bob]) {
      await openGroup(page);
      await page.getByRole('main').getByRole('button', { name: 'Join voice' }).first().click();
      await unmute(page);
    }
    await expect.poll(() => heardBy(alice), { timeout: 60_000 }).toEqual(['bob']);
    await expect.poll(() => heardBy(bob), { timeout: 60_000 }).toEqual(['alice']);
    for (const page of [alice, owner]) await people(page).getByText('Bob Lindqvist').waitFor();
    const label = alice.getByRole('button', { name: '#Night watch' }).first().getByText('#Night watch');
    expect(await label.evaluate(({ clientWidth, scrollWidth }) => scrollWidth - clientWidth)).toBe(0);

    await alice.getByRole('button', { name: 'More options' }).first().click();
    await alice.getByRole('menuitem', { name: 'Leave channel' }).click();
    await alice.getByText('You are no longer in the call').waitFor();
    await expect.poll(() => heardBy(bob)).toEqual([]);
  });
});
