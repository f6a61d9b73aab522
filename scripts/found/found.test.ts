import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { DEFAULT_AVATARS } from '#src/onboarding/signup/default-avatars.ts';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import { openInvite } from '#src/community/admin/join/open-invite.ts';
import { readInviteEntries } from '#src/community/admin/join/pre-join-checks.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { messageExpirationSeconds } from '#src/community/protocol/rules/message-lifetime.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { startMediaServer } from '../../test/network/media-server.ts';
import { startTestRelay } from '../../test/network/relay.ts';
import { found } from './found.ts';

test('found creates a community whose messages never expire, and uploads the default avatars', async () => {
  const [relay, media] = [await startTestRelay(), await startMediaServer()];
  const print = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(async () => {
    print.mockRestore();
    await Promise.all([relay.close(), media.close()]);
  });
  await found(['--name', 'Harbour', '--relays', relay.url, '--media', media.url, '--site', 'https://chat.example']);
  const output = String(print.mock.calls[0]?.[0]);
  const settings = JSON.parse(output.slice(output.indexOf('{'), output.lastIndexOf('}') + 1)) as Record<string, string>;

  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const bundle = await openInvite(pool, parseInviteLink(settings['OSTREL_INVITE_URL']!)!, []);
  const { state } = await readInviteEntries(pool, communityFromEntry(entryFromInviteBundle(bundle))!);
  expect(state.metadata).toMatchObject({ name: 'Harbour' });
  expect(messageExpirationSeconds(state.metadata)).toBe(0);
  expect(state.channels.get(settings['MAIN_CHANNEL_ID'] as ChannelId)).toMatchObject({ name: 'Chat' });
  await pool.close();

  const pictures = DEFAULT_AVATARS.map(({ url }) => fetch(new URL(new URL(url).pathname, media.url)));
  expect((await Promise.all(pictures)).map(({ status }) => status)).toEqual(DEFAULT_AVATARS.map(() => 200));
});
