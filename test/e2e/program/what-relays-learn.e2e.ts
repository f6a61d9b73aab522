// What relays can learn about messages and channels.
import { expect, test } from 'vitest';
import { openOwnRelays } from '../support/own-relays.ts';
import { arrive, messageOf, say } from '../support/walk-road.ts';

/**
 * Lets two members chat, reply, react and search, and then looks for known words in everything the
 * relays received.
 */
const { browser, network } = await openOwnRelays();

test('relays receive neither message texts nor channel names in plain text', async () => {
  // Binds the browser, so that openDevice can be called without arguments.
  const road = { ...network, openDevice: () => network.openDevice(browser) };
  const [alice, bob] = await Promise.all([arrive(browser, road, 'alice'), arrive(browser, road, 'bob')]);
  await say('The marzipan is behind the chimney', alice, bob);
  const message = messageOf(bob, 'The marzipan');
  await message.hover();
  await message.getByRole('button', { name: 'React with 👍' }).click();
  await message.getByRole('button', { name: 'Reply', exact: true }).click();
  await say('Which marzipan?', bob, alice);
  await alice.getByRole('button', { name: 'Search messages' }).click();
  await alice.getByRole('textbox', { name: 'Search messages' }).fill('liquorice');
  await alice.keyboard.press('Enter');
  // Gives the search time to send something, if it does.
  await alice.waitForTimeout(2_000);

  const said = network.relays.flatMap(({ received }) => received.map((frame) => JSON.stringify(frame)));
  // Without enough recorded frames the check below would pass for lack of anything to look
  // through.
  expect(said.length).toBeGreaterThan(20);
  const secrets = ['marzipan', 'liquorice', 'weather-pictures', 'antennas', 'key-holders', 'Rooftop'];
  // Lists the words that were found, so a failure names them.
  expect(secrets.filter((secret) => said.some((frame) => frame.includes(secret)))).toEqual([]);
});
