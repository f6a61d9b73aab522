// A ban gives the community new keys. Calls must go on with them for everybody else.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import {
  ban,
  type CallerName,
  heardBy,
  ignoreRelays,
  intrude,
  joinVoice,
  openCallers,
  soundsFor,
  unmute,
} from '../support/callers.ts';

describe('a call during a ban', needs('livekit-server'), () => {
  const { arrive, voice } = openCallers({ isClosed: true });
  const button = (page: Page, name: string) => page.getByRole('button', { name }).first();
  const hears = (page: Page, ...names: readonly CallerName[]) =>
    expect.poll(() => heardBy(page), { timeout: 60_000 }).toEqual(names);

  test('continues with new keys, and neither the banned member nor an intruder can listen', async () => {
    const names = ['alice', 'bob', 'owner', 'bob'] as const;
    const [alice, bob, owner, defiant] = await Promise.all(names.map((name) => arrive(name)));
    for (const page of [alice!, bob!, owner!]) {
      await joinVoice(page);
      await unmute(page);
    }
    // Bob joins with a second device. The first one must leave, or it would take over his identity from the second.
    await joinVoice(defiant!);
    await bob!.getByText('You joined this call somewhere else').waitFor();
    await button(bob!, 'Leave call').waitFor({ state: 'detached' });
    await unmute(defiant!);
    await Promise.all([hears(owner!, 'alice', 'bob'), hears(defiant!, 'alice', 'owner')]);
    const spy = await intrude(alice!, voice());
    await expect.poll(() => soundsFor(spy)).toBe(3);
    expect(await heardBy(spy)).toEqual([]);
    await expect.poll(() => soundsFor(owner!)).toBe(2);
    expect(await heardBy(owner!)).not.toContain('ines');
    await button(alice!, 'Raise hand').click();
    await owner!.getByRole('img', { name: 'Hand raised' }).first().waitFor();
    await button(alice!, 'Reactions').click();
    await button(alice!, 'React 🙏').click();
    await owner!.getByText('🙏').first().waitFor();
    await button(alice!, 'Share screen').click();
    await alice!.getByRole('dialog').getByRole('button', { name: 'Share screen' }).click();
    await button(owner!, 'Watch stream').waitFor();

    await ignoreRelays(defiant!);
    await ban(owner!, 'Bob');
    await Promise.all([hears(owner!, 'alice'), hears(alice!, 'owner'), hears(defiant!)]);
    await button(defiant!, 'Leave call').waitFor();
    await button(alice!, 'Lower hand').waitFor();
    await button(owner!, 'Watch stream').click();
    await owner!.getByText("Alice's screen").first().waitFor();
  });
});
