// Members talk in a voice channel. Each plays a tone of their own in place of a voice.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, joinVoice, openCallers, unmute, visit } from '../support/callers.ts';

describe('a call in a channel', needs('livekit-server'), () => {
  const { arrive, relays, voice } = openCallers();
  const hears = (page: Page, ...names: readonly CallerName[]) =>
    expect.poll(() => heardBy(page), { timeout: 90_000 }).toEqual(names);

  test('lets members hear each other on every page, and again after a reload', async () => {
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    for (const page of [alice, bob]) {
      await joinVoice(page);
      await unmute(page);
    }
    await joinVoice(owner);
    await hears(owner, 'alice', 'bob');
    await unmute(owner);
    await hears(alice, 'bob', 'owner');

    await bob.getByRole('button', { name: 'Mute microphone' }).first().click();
    await hears(alice, 'owner');
    await unmute(bob);
    await alice.getByRole('link', { name: 'Chat', exact: true }).first().click();
    await alice.getByRole('button', { name: 'Return to call' }).waitFor();
    await visit(alice, '/no/page');
    await alice.getByRole('link', { name: 'Back to base' }).click();
    await alice.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    await hears(alice, 'bob', 'owner');

    await bob.reload();
    await hears(alice, 'owner');
    await joinVoice(bob);
    await hears(bob, 'alice', 'owner');
  });

  test('recovers after all servers were unreachable, and after one was killed', async () => {
    const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
    for (const page of [alice, bob]) {
      await joinVoice(page);
      await unmute(page);
    }
    await Promise.all([hears(alice, 'bob'), hears(bob, 'alice')]);

    const { brokers, media } = voice();
    media.pause();
    for (const broker of brokers) broker.script({ dead: true });
    for (const relay of relays()) relay.script({ down: true });
    await alice.waitForTimeout(10_000);
    await hears(alice);
    media.resume();
    for (const each of [...brokers, ...relays()]) each.script();
    await Promise.all([hears(alice, 'bob'), hears(bob, 'alice')]);

    // All meet at the second broker, which has its own media room.
    brokers[0].script({ dead: true });
    await media.stop('SIGKILL');
    await hears(alice);
    await media.start();
    await Promise.all([hears(alice, 'bob'), hears(bob, 'alice')]);
  });
});
