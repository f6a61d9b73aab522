import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { ChannelFixture } from '#src/community/sync/channel.fixture.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import type { DialogAnchor } from './fold-dialogs.ts';
import { findDialogSources } from './load-dialog.ts';

test('findDialogSources returns threads with a deleted root, and other lost messages as missing', async () => {
  const general = new ChannelFixture();
  const [kept, gone, lost] = [await general.row('kept'), await general.row('gone'), await general.row('lost')];
  await ingestChannelMessages(general.communityIdHex, [kept]);
  const refOf = ({ rumorId: id }: typeof kept) => ({ id, source: general.idHex }) as DialogAnchor;
  const dialog = { anchors: [refOf(gone)], messages: [refOf(kept), refOf(lost)] };
  const { known, missing } = await findDialogSources(general.communityIdHex, dialog, new AbortController().signal);
  expect(known.get(general.idHex)).toEqual([kept.rumorId, gone.rumorId].sort());
  expect(missing).toEqual([refOf(lost)]);
});
