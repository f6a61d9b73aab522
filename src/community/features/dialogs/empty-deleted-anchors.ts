// The entry that names a dialog's first message contains the whole message. If it stayed after a deletion, it would
// restore the message on every new device.
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { APP_DATA, appDataLabel } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { wereNewKeysDeleted } from '#src/community/sync/rekey/were-new-keys-deleted.ts';
import { findDeleted } from '#src/community/sync/restore/find-deleted.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { removeStoredRumors } from '#src/community/sync/store/remove-rumors.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { retractAppData } from '../app-data/retract-app-data.ts';
import { deletionRightsIn, holdsMessage, type ReadAnchor, replacedAnchors, withoutMessage } from './anchor-proof.ts';
import type { LinkAccess } from './link-first-message.ts';
import { anchorsAmong, readEntries } from './read-dialogs.ts';

export interface AnchorAccess extends LinkAccess {
  readonly control: ControlState;
  readonly localSecret: Uint8Array | undefined;
}

/**
 * Removes deleted messages from the entries that name them: messages that this account has deleted, and its own that
 * staff have deleted. The dialogs still continue in their threads.
 */
export async function emptyDeletedAnchors(access: AnchorAccess): Promise<void> {
  const { community, control, localSecret, pool, user } = access;
  const { idHex } = community;
  const label = appDataLabel(APP_DATA.dialogs, idHex);
  const me = user.pubkey;
  const mayDelete = deletionRightsIn(control);
  // Only staff may change entries about messages of others.
  const isMine = ({ author, tags }: PlainRumor) =>
    tagValue(tags, 'd') === label && (author === me || mayDelete(me, author, MAIN_CHANNEL_ID));
  const mine = await readEntries(idHex, (await loadPlaneRumors(idHex, 'appData')).filter(isMine));
  const all = anchorsAmong(mine);
  const replaced = new Set(replacedAnchors(all, mayDelete));
  const isLeft = (anchor: ReadAnchor) => anchor.rumor.author === me || !replaced.has(anchor);
  const anchors = all.filter((anchor) => holdsMessage(anchor) && isLeft(anchor));
  const messages = anchors.map(({ entry: { anchor } }) => ({
    rumorId: anchor.id,
    kind: CHAT_MESSAGE_KIND,
    tags: [['channel', anchor.source]],
  }));
  const findDeletedBy = (staff: { readonly control?: ControlState }) =>
    findDeleted({ community, me, ...staff }, messages as unknown as PlainRumor[]);
  let deleted = await findDeletedBy({ control });
  // Nothing restores the message in the entry, and people who were locked out can still appear to be staff.
  if (deleted.size > 0 && (await wereNewKeysDeleted(pool, community))) deleted = await findDeletedBy({});
  for (const anchor of anchors.filter(({ entry }) => deleted.has(entry.anchor.id))) {
    const { entry, rumor } = anchor;
    if (!replaced.has(anchor) && !(await publishAppData(access, APP_DATA.dialogs, withoutMessage(entry)))) return;
    await retractAppData(access, APP_DATA.dialogs, rumor, localSecret);
    await removeStoredRumors(idHex, [rumor.rumorId]);
  }
}
