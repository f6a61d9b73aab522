// A dialog continues in the thread of a message in the main chat, which the first member who writes in the dialog
// sends. The device records immediately that the message was sent. So after a reload it is still linked, and not sent
// again.
import { sleep } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { type CommunityId, parseChannelId, parseEventId, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { localKeys, readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { dialogAnchorKey } from '#src/core/names/storage-keys.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { isRecord } from '#src/core/shapes.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { latestOutboxEntry, outboxReady } from '#src/community/sync/outbox/channel-outbox.ts';
import { loadChannelMessagesById } from '#src/community/sync/store/channel-queries.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { withoutMessage } from './anchor-proof.ts';
import type { DialogMessageRef } from './dialog-entries.ts';

/** A discarded message is removed from the outbox first, and from the store a moment later. */
const WITHDRAWAL_MS = 2_000;

export interface SentFirst {
  readonly ref: DialogMessageRef;
  /** The signed wrap of the message. */
  readonly proof: NostrEvent;
}

export interface LinkAccess {
  readonly community: Community;
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
}

export const noteSentFirst = (communityId: CommunityId, me: Pubkey, dialogId: string, first: SentFirst): boolean =>
  writeLocal(dialogAnchorKey(communityId, me, dialogId), JSON.stringify(first));

export function readSentFirst(communityId: CommunityId, me: Pubkey, dialogId: string): SentFirst | undefined {
  const { proof, ref } = readLocalObject(dialogAnchorKey(communityId, me, dialogId)) ?? {};
  const id = isRecord(ref) ? parseEventId(ref['id']) : undefined;
  const source = isRecord(ref) ? parseChannelId(ref['source']) : undefined;
  return id && source && isRecord(proof)
    ? { ref: { id, source } as DialogMessageRef, proof: proof as unknown as NostrEvent }
    : undefined;
}

/** The dialogs whose first message this account has sent but not linked yet. */
export function dialogsToLink(communityId: CommunityId, me: Pubkey): string[] {
  const prefix = dialogAnchorKey(communityId, me, '');
  return localKeys(prefix).map((key) => key.slice(prefix.length));
}

/**
 * Links a dialog to its first message as soon as a relay has accepted that. Not earlier, because the entry contains the
 * whole message and would publish it even if it was discarded. Rejects if no relay accepts the entry.
 */
export function linkFirstMessage(access: LinkAccess, dialogId: string): Promise<'waiting' | 'linked' | 'gone'> {
  const { community, user } = access;
  const key = dialogAnchorKey(community.idHex, user.pubkey, dialogId);
  return runSerialByKey(key, async () => {
    const first = readSentFirst(community.idHex, user.pubkey, dialogId);
    const state = first ? await stateOf(first.ref, community.idHex, user.pubkey) : 'gone';
    if (state === 'waiting') return 'waiting';
    if (first && state === 'taken') {
      const entry = { type: 'anchor', dialogId, anchor: first.ref, proof: first.proof } as const;
      const publish = async (content: typeof entry, expiration?: number) => {
        if (await publishAppData(access, APP_DATA.dialogs, content, expiration)) return;
        throw new Error('Could not publish to any relay');
      };
      const expiration = expirationOf(first.proof.tags);
      // This entry remains after the message has expired, so that the dialog still continues in its thread.
      if (expiration !== undefined) await publish(withoutMessage(entry));
      await publish(entry, expiration);
    }
    writeLocal(key, null);
    return state === 'taken' ? 'linked' : 'gone';
  });
}

async function stateOf(
  { id, source }: DialogMessageRef,
  communityId: CommunityId,
  me: Pubkey,
): Promise<'waiting' | 'taken' | 'gone'> {
  await outboxReady();
  const entry = await latestOutboxEntry(id);
  if (entry) return entry.state === 'verifying' ? 'taken' : 'waiting';
  if (await isStored()) await sleep(WITHDRAWAL_MS);
  return (await isStored()) ? 'taken' : 'gone';

  async function isStored(): Promise<boolean> {
    const rows = await loadChannelMessagesById(communityId, source, [id]);
    return (
      rows.some(({ rumorId }) => rumorId === id) &&
      !rows.some(({ author, kind }) => kind === DELETION_KIND && author === me)
    );
  }
}
