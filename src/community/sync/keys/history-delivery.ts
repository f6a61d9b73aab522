// Members who joined late or missed an epoch receive read access to it from others.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { ENCRYPTED_SEAL_KIND, REKEY_KIND } from '#src/community/protocol/kinds.ts';
import { historyScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseEpoch, parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch, Hex64, PlainRumor, StreamRumor } from '#src/community/protocol/types.ts';
import { historyViewsOf, loadHistoryViews, storeHistoryView } from './history-views.ts';
import { recipientLocator, unwrapHistoryBlob } from '#src/community/protocol/blobs/key-blobs.ts';
import { parseRekeyContent, type RekeyBlob, rekeyContent } from '#src/community/protocol/blobs/rekey-content.ts';
import { isSuppressed, suppressRetry } from './retry-suppression.ts';
import { singleTagValue } from '#src/community/protocol/blobs/single-tag.ts';

export interface HistoryDelivery {
  readonly deliverer: Pubkey;
  readonly epoch: Epoch;
  readonly blobs: readonly RekeyBlob[];
}

const MAX_BLOBS = 60;

const scopeHexOf = (channelIdHex: ChannelId): Hex64 => bytesToHex(historyScopeId(parseHex32(channelIdHex)));

export function buildHistoryDelivery(
  author: Pubkey,
  channelIdHex: ChannelId,
  epoch: Epoch,
  blobs: readonly RekeyBlob[],
  createdAtSecs = nowSeconds(),
): StreamRumor {
  if (blobs.length > MAX_BLOBS) throw new Error('too many history blobs for one event');
  return buildStreamRumor({
    kind: REKEY_KIND,
    content: rekeyContent(blobs),
    tags: [
      ['scope', scopeHexOf(channelIdHex)],
      ['newepoch', String(epoch)],
      ['delivery', 'history'],
    ],
    pubkey: author,
    createdAtSecs,
  });
}

export function parseHistoryDelivery(opened: PlainRumor, channelIdHex: ChannelId): HistoryDelivery | undefined {
  const { kind, sealKind = ENCRYPTED_SEAL_KIND, tags, content } = opened;
  if (kind !== REKEY_KIND || sealKind !== ENCRYPTED_SEAL_KIND) return undefined;
  const scope = singleTagValue(tags, 'scope');
  if (singleTagValue(tags, 'delivery') !== 'history' || typeof scope !== 'string') return undefined;
  const epoch = parseEpoch(singleTagValue(tags, 'newepoch'));
  if (epoch === undefined || scope.toLowerCase() !== scopeHexOf(channelIdHex)) return undefined;
  const blobs = parseRekeyContent(content);
  return blobs && { deliverer: opened.author, epoch, blobs };
}

export interface HistoryReader {
  /** Must encrypt its values. */
  readonly store: KvStore;
  readonly communityIdHex: CommunityId;
  readonly channelIdHex: ChannelId;
  readonly me: Pubkey;
  readonly currentEpoch: Epoch;
  readonly heldEpochs: Iterable<Epoch>;
  /** Whether this member may grant access to the channel's history. */
  trusted(pubkey: Pubkey): boolean;
  /** The account's own decryption, which may prompt the user. */
  decrypt(sender: Pubkey, ciphertext: string): Promise<string>;
}

/** Saves access to epochs that this account couldn't read before. Resolves to their number. */
export async function ingestHistoryDeliveries(
  deliveries: readonly HistoryDelivery[],
  reader: HistoryReader,
): Promise<number> {
  const { store, communityIdHex, channelIdHex, me, currentEpoch } = reader;
  const scopeHex = scopeHexOf(channelIdHex);
  await loadHistoryViews(store);
  const stored = historyViewsOf(communityIdHex, channelIdHex).map(({ epoch }) => epoch);
  const known = new Set([...reader.heldEpochs, currentEpoch, ...stored]);
  let count = 0;
  for (const { deliverer, epoch, blobs } of deliveries) {
    if (epoch >= currentEpoch || known.has(epoch) || !reader.trusted(deliverer)) continue;
    const locator = recipientLocator(deliverer, me, scopeHex, epoch);
    const wrapped = blobs.find((blob) => blob.locator.toLowerCase() === locator)?.wrapped;
    const label = `history:${channelIdHex}:${epoch}`;
    if (wrapped === undefined || isSuppressed(label, deliverer, wrapped)) continue;
    try {
      const view = unwrapHistoryBlob(await reader.decrypt(deliverer, wrapped), parseHex32(channelIdHex), epoch);
      await storeHistoryView(store, communityIdHex, channelIdHex, epoch, view);
      known.add(epoch);
      count++;
    } catch {
      suppressRetry(label, deliverer, wrapped); // damaged, or the signer refused; others may deliver the same epoch
    }
  }
  return count;
}
