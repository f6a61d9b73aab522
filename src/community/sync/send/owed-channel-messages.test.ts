import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { newMember } from '../channel.fixture.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import { wasMessageDeleted } from './owed-channel-messages.ts';
import { sendChannelMessage } from './send-channel-message.ts';

test('relays that missed a message don’t get it once its author or staff have deleted it', async () => {
  const fixture = new SenderFixture([]);
  await fixture.open();
  const { community, member, owner } = fixture;
  setActivePubkey(member.pubkey);
  const deletedBy = async (name: string, deleter?: Pubkey) => {
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: name, bypassRateLimit: true });
    const row = fixture.rows().find((shown) => shown.rumorId === rumorId)!;
    const id = Buffer.from(name.padEnd(32)).toString('hex') as EventId;
    const deletion = { ...row, kind: DELETION_KIND, content: '', tags: [...row.tags, ['e', rumorId]], rumorId: id };
    if (deleter) await ingestChannelMessages(community.idHex, [{ ...deletion, author: deleter }]);
    return wasMessageDeleted({ feature: 'channel', place: community.idHex, rumorId });
  };
  expect(await deletedBy('nobody')).toBe(false);
  expect(await deletedBy('author', member.pubkey)).toBe(true);
  expect(await deletedBy('owner', owner.pubkey)).toBe(true);
  expect(await deletedBy('stranger', newMember().pubkey)).toBe(false);
  // For example, because the account has left the community.
  expect(await wasMessageDeleted({ feature: 'channel', place: community.idHex, rumorId: 'f'.repeat(64) })).toBe(true);
});
