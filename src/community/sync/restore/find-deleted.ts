import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { channelOf, communityStore } from '../store/community-store.ts';
import type { RestoreContext } from './types.ts';

interface Deleters extends Pick<RestoreContext, 'me'>, Partial<Pick<RestoreContext, 'control'>> {
  readonly community: Pick<Community, 'idHex' | 'owner'>;
}

/**
 * The rumors deleted by this account or by staff; if `control` is omitted, of staff only the owner counts. Includes edits
 * of deleted messages, because they contain the text too.
 */
export async function findDeleted(
  { community, control, me }: Deleters,
  own: readonly PlainRumor[],
): Promise<ReadonlySet<EventId>> {
  const namesOf = ({ kind, rumorId, tags }: PlainRumor) =>
    kind === CHANNEL_EDIT_KIND ? [rumorId, ...targetsOf(tags)] : [rumorId];
  const ids = [...new Set(own.flatMap(namesOf))];
  if (ids.length === 0) return new Set();
  const deletions = await communityStore(community.idHex).query([{ kinds: [DELETION_KIND], '#e': ids }]);
  const rightful = deletions.filter((deletion) => {
    const deleter = deletion.pubkey as Pubkey;
    if (deleter === me || deleter === community.owner) return true;
    return control !== undefined && canManageMessagesOf(control, deleter, me, channelOf(deletion));
  });
  // A deletion only applies to its own channel, because staff can have the right to it in that channel alone.
  const deleted = new Set(rightful.flatMap(({ tags }) => targetsOf(tags).map((id) => `${channelOf({ tags })} ${id}`)));
  const isDeleted = (rumor: PlainRumor) => namesOf(rumor).some((id) => deleted.has(`${channelOf(rumor)} ${id}`));
  return new Set(own.filter(isDeleted).map(({ rumorId }) => rumorId));
}

const targetsOf = (tags: PlainRumor['tags']): string[] =>
  tags.flatMap(([name, id]) => (name === 'e' && id ? [id] : []));
