import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { APP_DATA, appDataLabel, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildTimeoutRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { APP_DATA_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { ingestPlaneRumors } from '#src/community/sync/store/store-rumors.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';
import { useAppData } from './use-app-data.ts';

test('useAppData is not loading if another component of the page has just loaded the data', async () => {
  const relay = await openScreenRelay({ login: 'streams' });
  const member = newMember();
  signIn(member);
  markBootSettled();
  const { community } = freshCommunity('Harbour', member.pubkey, [relay.url]);
  const waits: boolean[] = [];
  function Dialogs(): null {
    waits.push(useAppData(community, APP_DATA.dialogs, true).isLoading);
    return null;
  }
  const Page = () => !useAppData(community, APP_DATA.topicMoves).isLoading && <Dialogs />;
  const close = showScreen(<Page />);
  await vi.waitFor(() => expect(waits).not.toEqual([]), { timeout: 10_000 });
  close();
  expect(waits).not.toContain(true);
});

test('an entry by a timed-out member appears once the time-out is over', async () => {
  const [owner, eve] = [newMember(), newMember()];
  signIn(owner);
  markBootSettled();
  const { community, generalChannelId } = freshCommunity('Harbour', owner.pubkey, []);
  const { idHex } = community;
  const first = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
  const channel = buildChannelEdition(generalChannelId, { name: 'general', private: false }, first);
  const control = controlWriteKey(community);
  const edition = await wrapControlEdition(channel, control, new SecretKeySigner(owner.sk));
  await ingestPlaneRumors(idHex, [openStreamRumor(edition, control)], 'control');
  const store = async (
    plane: 'guestbook' | 'appData',
    { sk }: FixtureMember,
    rumor: StreamRumor,
    streamKey: StreamKey,
  ) => {
    const wrap = await wrapGuestbookRumor(rumor, streamKey, new SecretKeySigner(sk));
    await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], plane);
  };
  const ms = nowMs();
  const untilSecs = Math.floor(ms / 1000) + 3;
  const timeout = buildTimeoutRumor(owner.pubkey, eve.pubkey, untilSecs, ms - 1_000);
  await store('guestbook', owner, timeout, currentGuestbookStreamKey(community));
  const tags = [['d', appDataLabel(APP_DATA.dialogs, idHex)]];
  const entryBy = (pubkey: Pubkey) => buildStreamRumor({ kind: APP_DATA_KIND, content: '{}', tags, pubkey, ms });
  const streamKey = currentAppDataStreamKey(community, APP_DATA.dialogs);
  for (const writer of [owner, eve]) await store('appData', writer, entryBy(writer.pubkey), streamKey);

  const seen: string[] = [];
  function Dialogs(): null {
    const { entries } = useAppData(community, APP_DATA.dialogs);
    const { timeouts } = useGuestbookRules(community);
    const authors = entries.map(({ author }) => (author === eve.pubkey ? 'eve' : 'owner')).toSorted();
    const shown = authors.join();
    if (timeouts.size > 0 && shown !== seen.at(-1)) seen.push(shown);
    return null;
  }
  const close = showScreen(<Dialogs />);
  await vi.waitFor(() => expect(seen).toEqual(['owner', 'eve,owner']), { timeout: 10_000 });
  expect(nowMs()).toBeGreaterThanOrEqual(untilSecs * 1_000);
  close();
});
