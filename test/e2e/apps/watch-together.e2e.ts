// Watching videos together: three members stay at the same position, whatever one of them does and whoever tries to
// disturb it.
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { stateTags } from '#src/apps/sync/state-update.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { makeFilm } from '../support/make-film.ts';
import { DESK } from '../support/member-pages.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { composerMenu, member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/**
 * Lets members on separate devices control one shared video session and compares the positions of
 * their players. Videos from YouTube are read through the text in the player's frame, and a film
 * from the media server through its video element. Both readers give the same form of text, so one
 * waiting function serves both. The test first lets members act in turn, then puts hostile states
 * on the relays and expects the session to go on. It runs on relays of its own.
 */
const { browser, network } = await openOwnRelays();

const app = (page: Page) => page.getByRole('region', { name: 'Watch together' });
const player = (page: Page) => app(page).locator('iframe').contentFrame();

async function arrive(name: string): Promise<Page> {
  const device = await network.openDevice(browser, { ...DESK, reducedMotion: 'reduce' });
  const answer = { type: 'video', title: 'A boat trip', author_name: 'Harbour films' };
  // The test answers these requests itself, so the title does not depend on the network. The
  // header lets the page read an answer from another origin.
  await device.route('https://www.youtube.com/**', (route) =>
    route.fulfill({ json: answer, headers: { 'Access-Control-Allow-Origin': '*' } }),
  );
  const page = await device.newPage();
  await signIn(page, member(name).nsec);
  return page;
}

async function start(page: Page): Promise<void> {
  await composerMenu(page).click();
  await page.getByRole('menuitem', { name: 'Watch together' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Start' }).click();
  await app(page).getByRole('textbox', { name: 'YouTube or video link' }).waitFor();
}

async function add(page: Page, link: string): Promise<void> {
  await app(page).getByRole('textbox').fill(link);
  await app(page).getByRole('button', { name: 'Add' }).click();
}

/** The player's state, such as "playing 12.5". */
const inFrame = (page: Page) => player(page).locator('output').innerText();
/**
 * Builds the same text as the framed player shows, so that either reader can be passed on.
 */
const inFilm = (page: Page) =>
  app(page)
    .locator('video')
    .evaluate((film: HTMLVideoElement) => `${film.paused ? 'paused' : 'playing'} ${film.currentTime}`);

/** Waits until all players are in the same state, at most two seconds apart, at a position between `from` and `to`. */
async function untilTogether(pages: readonly Page[], read: typeof inFilm, doing: string, from: number, to: number) {
  // Yields the distance in seconds, or the states themselves while a player is not there yet, so
  // that a timeout shows them. "playing 12.5" and "playing 13" give 0.5. A position that is no
  // number fails the range check.
  const spread = async () => {
    const states = await Promise.all(pages.map(read));
    const seconds = states.map((text) => Number(text.split(' ')[1]));
    const isThere = states.every((text) => text.startsWith(doing)) && seconds.every((at) => at >= from && at <= to);
    return isThere ? Math.max(...seconds) - Math.min(...seconds) : `${states.join(', ')}`;
  };
  await expect.poll(spread, { timeout: 60_000 }).toSatisfy((apart) => typeof apart === 'number' && apart <= 2);
}

test('play, pause, seek and queue are synchronised, and invalid messages do not end the session', async () => {
  const film = network.media.put(
    await makeFilm(browser, { width: 160, height: 90, seconds: 60, isWebm: true }),
    'video/webm',
    member('bob').pubkey,
  );
  const pages = await Promise.all(['alice', 'bob', 'greta'].map(arrive));
  const [alice, bob, greta] = pages as [Page, Page, Page];
  await Promise.all([start(alice), start(bob)]);
  await add(alice, 'http://192.168.1.7/a.mp4');
  await app(alice).getByText("Local network links can't be shared").waitFor();
  await add(alice, 'https://youtu.be/dQw4w9WgXcQ');
  await untilTogether([alice, bob], inFrame, 'playing', 1, 600);

  // Joins late on purpose: the newcomer has to reach the position of a session that is already
  // running.
  await start(greta);
  await untilTogether(pages, inFrame, 'playing', 1, 600);
  await player(greta).getByRole('slider', { name: 'Seek' }).fill('300');
  // The lower limit of 300 proves that the jump reached the others, who were far from it before.
  await untilTogether(pages, inFrame, 'playing', 300, 600);
  await player(bob).getByRole('button', { name: 'Pause' }).click();
  await untilTogether(pages, inFrame, 'paused', 300, 600);
  await player(alice).getByRole('button', { name: 'Play' }).click();
  await untilTogether(pages, inFrame, 'playing', 300, 600);

  await add(bob, film);
  // The new film must queue behind the running video without interrupting it.
  for (const page of pages) await app(page).getByText('Up next · 2').waitFor();
  await untilTogether(pages, inFrame, 'playing', 300, 600);
  await app(greta).getByRole('button', { name: 'Next' }).click();
  await untilTogether(pages, inFilm, 'playing', 1, 60);
  await app(bob)
    .locator('video')
    .evaluate((video: HTMLVideoElement) => (video.currentTime = 30));
  await untilTogether(pages, inFilm, 'playing', 30, 60);
  await app(alice)
    .locator('video')
    .evaluate((video: HTMLVideoElement) => video.pause());
  await untilTogether(pages, inFilm, 'paused', 30, 60);

  // Mixes a malformed video id with a usable film. Both times are finite and survive JSON, but
  // their difference exceeds the largest number and becomes Infinity.
  const spoilt = {
    queue: [
      { id: 'x', videoId: '../' },
      { id: 'y', url: film },
    ],
    playing: true,
    time: 1.7e308,
    at: -1.7e308,
  };
  const session = `tavrine2|${inject('network').mainChannelId}|youtube`;
  // The first state claims the highest safe revision and points at the malformed entry, the second
  // a lower revision and the film.
  const attacks = [Number.MAX_SAFE_INTEGER, 900_000].map((rev, index) => ({
    kind: APP_STATE_KIND,
    text: JSON.stringify({ ...spoilt, rev, current: index }),
    tags: stateTags(session, {}),
    ms: Date.now() + index,
  }));
  // Writes to the relays directly, past the app's own checks, in the name of a member who takes no
  // part in the session.
  for (const relay of network.relays) relay.add(...(await writeMessages('chat', attacks, 'jules')));
  await app(alice).getByRole('button', { name: 'Play Video' }).waitFor();
  // A member's click must still take effect after the hostile states and bring the three players
  // together again.
  await app(alice).getByRole('button', { name: 'Play localhost' }).click();
  await untilTogether(pages, inFilm, 'playing', 1, 60);
});
