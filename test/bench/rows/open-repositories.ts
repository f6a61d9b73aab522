/*
 * Builds two channels that differ in their name and in the ten attached repositories, then times
 * reloads of both on one page. All events are on the relays before the page arrives.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import { parseRepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { fixedBytes } from '../../network/seed-members.ts';
import { seededCommunity, writeTopic } from '../../network/seed-community.ts';
import { coordinateOf, FIRMWARE, makeManyTickets } from '../../network/seed-repositories.ts';
import { arrive, openChat, reload } from '../chat.ts';
import { writeMessage } from '../write-message.ts';

const MESSAGES = 100;
const REPOSITORIES = 10;

const { network } = await openChat();
const { app, communityId, git, relays } = network.info;
const repositories = Array.from({ length: REPOSITORIES }, (_, at) => {
  // The copies need identifiers of their own, ending in -0 to -9, or their addresses would be the
  // same.
  const repository = { ...FIRMWARE, identifier: `${FIRMWARE.identifier}-${at}` };
  network.git.relay.add(...makeManyTickets(repository));
  return {
    address: parseRepositoryAddress(coordinateOf(repository))!,
    relayHints: [git.relay as RelayUrl],
    attachedAt: 1,
  };
});

/**
 * Id and keys follow from the name, so each name gives a channel of its own.
 */
async function makeTopic(name: string, attached: typeof repositories) {
  const id = fixedBytes(`channel ${name}`);
  const channelId = bytesToHex(id) as ChannelId;
  const keys = deriveChannelStreamKey(fixedBytes('root'), id, 0n);
  // The messages are a minute apart, and the last of the 100 is one minute old.
  const startMs = Date.now() - MESSAGES * 60_000;
  const messages = await Promise.all(
    Array.from({ length: MESSAGES }, (_, at) => writeMessage(channelId, startMs + at * 60_000, keys)),
  );
  const topic = await writeTopic(seededCommunity(relays), name, 'build-logs', attached);
  // The topic and its messages go to all relays, so it doesn't matter which of them the page asks.
  for (const relay of network.relays) relay.add(topic, ...messages.map(({ wrap }) => wrap));
  // The last text tells the caller when the channel stands on the screen.
  return { url: `${app}/c/${communityId}/${channelId}`, lastText: messages.at(-1)?.text ?? '' };
}

const busy = await makeTopic('builders', repositories);
const quiet = await makeTopic('talkers', []);
// One page for both measurements: on a busy machine, one device can be twice as fast as another.
const page = await arrive('lin');

async function open({ lastText, url }: typeof busy): Promise<number> {
  await page.goto(url);
  // Without this wait, the reload could begin before the page has shown this channel.
  await page.getByText(lastText, { exact: true }).waitFor();
  // Only the time of the reload is returned. Going to the channel doesn't count.
  return reload(page);
}

export default {
  name: 'the first messages of a channel with ten repositories',
  peer: 'one without',
  atMost: 1.15,
  ours: () => open(busy),
  theirs: () => open(quiet),
};
