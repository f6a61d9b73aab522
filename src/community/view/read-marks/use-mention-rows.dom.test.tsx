import 'fake-indexeddb/auto';
import { useEffect } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { idOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { communityStore, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { storeRumors } from '#src/community/sync/store/store-rumors.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useMentionRows } from './use-mention-rows.ts';

const [me, owner, puppet] = [newMember(), newMember(), newMember()];

test('mentions stay visible while older ones are searched behind those by excluded users', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  const endSecs = nowSeconds() - 60;
  const { community: founded } = freshCommunity('Harbour', owner.pubkey, []);
  const community = withNewRoot(founded, { epoch: 1n, key: randomKey32(), refounder: owner.pubkey }, endSecs);
  await writeFolded(foldStateKey(community.idHex), controlStateWith({ ownerHex: owner.pubkey }));
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, me.pubkey], 'ab'.repeat(32), endSecs * 1_000);
  const { created_at: createdAt, id: rumorId, pubkey: author, ...rumor } = list!;
  const streamPk = currentGuestbookStreamKey(community).pk;
  const entry = { ...rumor, author, createdAt, ms: endSecs * 1_000, rumorId, streamPk };
  await storeRumors(community.idHex, [entry as OpenedRumorRow], 'guestbook');
  const channelIds = [idOf('general') as string as ChannelId];
  const tags = [
    ['channel', channelIds[0]!],
    ['epoch', '0'],
    ['p', me.pubkey],
  ];
  for (let age = 0; age <= 150; age++) {
    const row = rowOf(`message ${age}`, 'anyone', { ms: (endSecs - 9 - age) * 1_000, tags });
    const by = age < 150 ? puppet : owner;
    await communityStore(community.idHex).event(toUnsignedEvent({ ...row, author: by.pubkey }));
  }

  signIn(me);
  markBootSettled();
  const shown: string[] = [];
  function Mentions() {
    const { rows } = useMentionRows({ community, channelIds, rules: useCommunityMessageRules(community, false) });
    const ofOwner = rows.filter((row) => row.author === owner.pubkey).length;
    const now = `${ofOwner} of ${rows.length}`;
    useEffect(() => {
      if (shown.at(-1) !== now) shown.push(now);
    }, [now]);
    return null;
  }
  onTestFinished(showScreen(<Mentions />));
  await vi.waitFor(() => expect(shown.at(-1)).toBe('1 of 1'), 4_000);
  expect(shown).toEqual(['0 of 0', '1 of 151', '1 of 1']);
});
