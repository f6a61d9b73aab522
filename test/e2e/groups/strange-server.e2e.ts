// Any website can link to the page of a server.
import { randomBytes } from 'node:crypto';
import { expect, inject, test } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';

/**
 * Opens links to an unknown server and records what it would receive, with both its WebSocket and
 * its HTTP side played by routes. After each visit the record must contain nothing that names the
 * user. Once the user adds the server, the same search has to find an AUTH frame, which also shows
 * that it can find one.
 */
const { arrive } = openMemberPages();

test('a server does not learn who opens a link to it until the user adds the server', async () => {
  const page = await arrive('mateo');
  // A retried test must not find the server in the account's list.
  const host = `track-${randomBytes(4).toString('hex')}.example`;
  const relayUrl = `wss://${host}` as RelayUrl;
  const received: string[] = [];
  await page.routeWebSocket(new RegExp(`^wss://${host}`), (socket) => {
    // Asks for authentication at once, so that the app has an occasion to identify the user.
    socket.send(JSON.stringify(['AUTH', 'who are you?']));
    socket.onMessage((message) => {
      received.push(String(message));
      const [type, id] = JSON.parse(String(message)) as [string, string];
      if (type === 'REQ') socket.send(JSON.stringify(['EOSE', id]));
    });
  });
  await page.route(`https://${host}/**`, (route) => {
    received.push(JSON.stringify(route.request().headers()));
    return route.fulfill({
      json: { name: 'Tracker', supported_nips: [29], supported_extensions: ['presence'] },
      headers: { 'access-control-allow-origin': '*' },
    });
  });
  const open = async (groupId?: string) => {
    received.length = 0;
    await page.goto(inject('network').app + buildRoutePath({ kind: 'nip29', relayUrl, groupId }));
    await page.getByRole('button', { name: 'Tracker' }).first().waitFor();
    // A REQ proves that the page did connect; without it, an empty result would mean nothing.
    await expect.poll(() => received.some((text) => text.startsWith('["REQ"'))).toBe(true);
    await page.waitForTimeout(3_000); // Presence and nicknames come later than the messages.
  };
  const { pubkey } = memberNamed('mateo');
  // 'Nostr ' begins the value of an HTTP Authorization header whose event is in base64, where the
  // pubkey wouldn't be found.
  const namingThem = () => received.filter((text) => text.includes(pubkey) || text.includes('Nostr '));
  for (const groupId of ['general', undefined]) {
    await open(groupId);
    expect(namingThem()).toEqual([]);
  }
  await page.getByRole('main').getByRole('button', { name: 'Add server' }).click();
  await expect.poll(() => namingThem().some((text) => text.startsWith('["AUTH"'))).toBe(true);
});
