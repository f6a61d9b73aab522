// A member with a client of their own tries to spoil a call, or to listen on after a ban.
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { roomName } from '../../../scripts/voice/voice-broker.ts';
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
import { spoilCall } from '../support/hostile-caller.ts';

/** `SPOIL_SECONDS=180` floods the call for three minutes. */
const LONG_MS = Number(process.env.SPOIL_SECONDS ?? 10) * 1_000;

describe('a call that a member tries to disrupt', needs('livekit-server'), () => {
  const { arrive, relays, voice } = openCallers();
  /** How many people are in the channel's call, and their names. */
  const listed = async (page: Page) => {
    const row = page.locator('.group\\/row', { has: page.getByRole('link', { name: 'on-air' }) });
    const [, count, ...names] = (await row.innerText()).split('\n');
    return [count, ...names.toSorted()];
  };
  const hears = (page: Page, ...names: readonly CallerName[]) => expect.poll(() => heardBy(page)).toEqual(names);

  test('still works for its participants and for members who join later', async () => {
    const [alice, bob, owner, ines] = await Promise.all(
      (['alice', 'bob', 'owner', 'ines'] as const).map((name) => arrive(name)),
    );
    const talking = [alice!, bob!, owner!];
    for (const page of talking) {
      await joinVoice(page);
      await unmute(page);
    }
    await hears(alice!, 'bob', 'owner');
    const people = ['3', 'Alice', 'Bob Lindqvist', 'Oona Vale'];
    const pages = [...talking, ines!];
    // A page that has just opened only knows who is in a call after the next announcement of each.
    const showPeople = (page: Page) => expect.poll(() => listed(page), { timeout: 60_000 }).toEqual(people);
    await Promise.all(pages.map(showPeople));
    const [broker] = voice().brokers;
    const room = roomName(broker.url, broker.rooms.at(-1) ?? '');
    const stop = spoilCall(relays(), 'on-air', () => voice().identitiesIn(room));
    onTestFinished(stop);
    for (const endMs = Date.now() + LONG_MS; Date.now() < endMs; await ines!.waitForTimeout(500)) {
      for (const page of pages) expect(await listed(page)).toEqual(people);
    }
    await ines!.reload();
    await showPeople(ines!);
    await joinVoice(ines!);
    await unmute(ines!);
    await hears(ines!, 'alice', 'bob', 'owner');
    await hears(alice!, 'bob', 'owner', 'ines');
    await stop();
    for (const page of pages) {
      const notices = page.getByText(
        /is recording this call|on another voice server|peer to peer$|^(Unverified|Verifying…)$/,
      );
      expect(await notices.allInnerTexts()).toEqual([]);
    }
  });

  test('excludes a banned member, even if the keys stay the same', async () => {
    const [alice, bob, owner] = await Promise.all([arrive('alice'), arrive('bob'), arrive('owner')]);
    for (const page of [alice, bob, owner]) {
      await joinVoice(page);
      await unmute(page);
    }
    await hears(bob, 'alice', 'owner');
    await ignoreRelays(bob);
    await ban(owner, 'Bob');
    await hears(bob);
    await hears(alice, 'owner');
    // The same without an announcement, so that nobody knows who it is.
    const spy = await intrude(alice, voice());
    const ines = await arrive('ines');
    await joinVoice(ines);
    await hears(ines, 'alice', 'owner');
    // Only that of Bob, whose app excludes nobody.
    await expect.poll(() => soundsFor(spy)).toBe(1);
  });
});
