import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { expirationOf, isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import type { PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { ownerKeysOf, wrapOwnerOf } from '../send/wrap-owner-keys.ts';
import { communityStore } from '../store/community-store.ts';
import { getCachedSeal } from '../store/seal-cache.ts';
import { findDeleted } from './find-deleted.ts';
import { sealAgain } from './seal-again.ts';
import type { OwedRumor, RestoreContext } from './types.ts';

/** A rumor written by this account. */
export interface OwnRumor extends OwedRumor {
  /** Only with such a key can relays be asked to delete the wraps, so these keys also show whether that happened. */
  readonly owners: readonly Pubkey[];
  /** Whether the message expires. */
  readonly isPassing: boolean;
}

export async function ownRumorOf(context: RestoreContext, row: PlainRumor, streamKey: StreamKey): Promise<OwnRumor> {
  const { createdAt, rumorId, tags } = row;
  const owners = (await ownerKeysOf(context.localSecret, streamKey.pk, rumorId)).map(publicKeyOf);
  const wrap = () => wrapAgain(context, row, streamKey);
  return { rumorId, createdAt, streamKey, owners, wrap, isPassing: expirationOf(tags) !== undefined };
}

async function wrapAgain(
  context: RestoreContext,
  row: PlainRumor,
  streamKey: StreamKey,
): Promise<NostrEvent | undefined> {
  const { community, localSecret } = context;
  const { rumorId, tags } = row;
  // The user may have deleted it since it was searched for.
  const [stored] = await communityStore(community.idHex).query([{ ids: [rumorId] }]);
  if (!stored || isExpired(tags, nowSeconds()) || (await findDeleted(context, [row])).size > 0) return undefined;
  const seal = localSecret
    ? await sealAgain(row, streamKey, localSecret)
    : await getCachedSeal(community.idHex, rumorId);
  if (!seal) return undefined;
  const owner = await wrapOwnerOf(localSecret, streamKey.pk, rumorId);
  const expiration = expirationOf(tags);
  const wrap = await wrapStreamSeal(seal, streamKey, nowSeconds(), { owner, ...(expiration && { expiration }) });
  return holds(wrap, streamKey, row) ? wrap : undefined;
}

/** A stored seal can belong to another stream, and a row may lack fields from which its id was computed. */
function holds(wrap: NostrEvent, streamKey: StreamKey, { rumorId }: PlainRumor): boolean {
  try {
    return openStreamRumor(wrap, streamKey).rumorId === rumorId;
  } catch {
    return false;
  }
}
