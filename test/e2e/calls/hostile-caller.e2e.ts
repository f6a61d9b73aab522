// A member with a client of their own floods a call. The others must not notice.
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { roomName } from '../../../scripts/voice/voice-broker.ts';
import { needs } from '../../real-servers.ts';
import { type CallerName, heardBy, joinVoice, openCallers, unmute } from '../support/callers.ts';
import { spoilCall } from '../support/hostile-caller.ts';

/** `SPOIL_SECONDS=180` floods the call for three minutes. */
const LONG_MS = Number(process.env.SPOIL_SECONDS ?? 10) * 1_000;

describe('a call that a member tries to spoil', needs('livekit-server'), () => {
  const { arrive, relays, voice } = openCallers();
  const people = (page: Page) =>
    page.locator('.group\\/row', { has: page.getByRole('link', { name: 'on-air' }) }).getByRole('listitem');
  const hears = (page: Page, ...names: readonly CallerName[]) => expect.poll(() => heardBy(page)).toEqual(names);

  test('everybody hears and sees the others as before, and so does somebody who comes later', async () => {
    const [alice, bob, owner, ines] = await Promise.all(
      (['alice', 'bob', 'owner', 'ines'] as const).map((name) => arrive(name)),
    );
    const talking = [alice!, bob!, owner!];
    for (const page of talking) {
      await joinVoice(page);
      await unmute(page);
    }
    await hears(alice!, 'bob', 'owner');
    const [broker] = voice().brokers;
    const room = roomName(broker.url, broker.rooms.at(-1) ?? '');
    const stop = spoilCall(relays(), 'on-air', () => voice().identitiesIn(room));
    await ines!.waitForTimeout(LONG_MS);
    for (const name of ['Alice', 'Bob', 'Oona']) await people(ines!).getByText(name).waitFor();
    await joinVoice(ines!);
    await unmute(ines!);
    await hears(ines!, 'alice', 'bob', 'owner');
    await hears(alice!, 'bob', 'owner', 'ines');
    await stop();
    for (const page of [...talking, ines!]) {
      const notices = page.getByText(/is recording this call|on another voice server|peer to peer$/);
      expect(await notices.allInnerTexts()).toEqual([]);
    }
  });
});
