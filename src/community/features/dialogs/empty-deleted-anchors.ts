// The entry that names the first message of a dialog holds that whole, and would bring it back on every new device.
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { APP_DATA, appDataLabel } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { findDeleted } from '#src/community/sync/restore/find-deleted.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { removeStoredRumors } from '#src/community/sync/store/remove-rumors.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { retractAppData } from '../app-data/retract-app-data.ts';
import { holdsMessage, withoutMessage } from './anchor-proof.ts';
import type { LinkAccess } from './link-first-message.ts';
import { anchorsAmong, readEntries } from './read-dialogs.ts';

export interface AnchorAccess extends LinkAccess {
  readonly control: ControlState;
  readonly localSecret: Uint8Array | undefined;
}

/** Takes deleted messages of this account out of the entries that name them. The dialogs still go on in their threads. */
export async function emptyDeletedAnchors(access: AnchorAccess): Promise<void> {
  const { community, control, localSecret, user } = access;
  const { idHex } = community;
  const label = appDataLabel(APP_DATA.dialogs, idHex);
  const isOwn = ({ author, tags }: PlainRumor) => author === user.pubkey && tagValue(tags, 'd') === label;
  const own = await readEntries(idHex, (await loadPlaneRumors(idHex, 'appData')).filter(isOwn));
  const anchors = anchorsAmong(own).filter(holdsMessage);
  const messages = anchors.map(({ entry }) => ({ rumorId: entry.anchor.id, kind: CHAT_MESSAGE_KIND, tags: [] }));
  const deleted = await findDeleted({ community, control, me: user.pubkey }, messages as unknown as PlainRumor[]);
  for (const { entry, rumor } of anchors.filter((anchor) => deleted.has(anchor.entry.anchor.id))) {
    if (!(await publishAppData(access, APP_DATA.dialogs, withoutMessage(entry)))) return;
    await retractAppData(access, APP_DATA.dialogs, rumor, localSecret);
    await removeStoredRumors(idHex, [rumor.rumorId]);
  }
}
