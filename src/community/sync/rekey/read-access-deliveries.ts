import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { channelAccessScope } from '#src/core/names/kv-prefixes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { parseAccessDelivery } from '#src/community/protocol/blobs/access-delivery.ts';
import { certifierScopeId, historyScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelAccessKey } from '#src/community/protocol/keys/stream-keys.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { AccessDelivery, Community, Hex64, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { mergeByRumorId } from '../control/planes/merge-by-rumor-id.ts';
import { loadDeliveryRumors } from '../store/rekey-rumors.ts';
import { readRekeyScopes } from './read-rekey-scopes.ts';

/** Relays reject requests with many filters. */
const SCOPES_A_REQUEST = 8;

export interface OpenedDelivery {
  readonly channelIdHex: ChannelId;
  readonly opened: PlainRumor;
}

/** The stream through which a channel's keys are sent to members. Each root has a new one. */
export const accessStreamOf = ({ root, rootEpoch }: Community, channelIdHex: ChannelId): StreamKey =>
  deriveChannelAccessKey(root, parseHex32(channelIdHex), rootEpoch);

/** Reads all deliveries for these channels, regardless of the recipients. */
export async function readChannelAccessDeliveries(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  channelIds: readonly ChannelId[],
  signal?: AbortSignal,
): Promise<OpenedDelivery[]> {
  if (channelIds.length === 0) return [];
  const { idHex } = community;
  const rootName = rootNameOf(community);
  const scopes = channelIds.map((channelId) => ({
    cursorAt: (relay: RelayUrl) => channelAccessScope(idHex, channelId, rootName, relay),
    keys: [accessStreamOf(community, channelId)],
  }));
  const rows: PlainRumor[] = [];
  for (let start = 0; start < scopes.length; start += SCOPES_A_REQUEST) {
    const reading = await readRekeyScopes(pool, community, scopes.slice(start, start + SCOPES_A_REQUEST), signal);
    rows.push(...reading.rows);
  }
  const channelOf = new Map<Hex64, ChannelId>(
    channelIds.flatMap((channelId) => deliveryScopesOf(channelId).map((scope) => [scope, channelId] as const)),
  );
  const stored = await loadDeliveryRumors(idHex, [...channelOf.keys()]).catch(() => []);
  return mergeByRumorId<PlainRumor>(stored, rows).flatMap((opened) => {
    const channelIdHex = channelOf.get(tagValue(opened.tags, 'scope')?.toLowerCase() ?? '');
    return channelIdHex ? [{ channelIdHex, opened }] : [];
  });
}

/** The scopes under which a channel's keys are delivered. */
export function deliveryScopesOf(channelId: ChannelId): Hex64[] {
  const id = parseHex32(channelId);
  return [
    channelId,
    ...[writerScopeId, certifierScopeId, historyScopeId].map((scopeIdOf) => bytesToHex(scopeIdOf(id))),
  ];
}

/** Skips rumors that aren't valid deliveries. */
export const accessDeliveriesOf = (deliveries: readonly OpenedDelivery[]): AccessDelivery[] =>
  deliveries.flatMap(({ opened }) => parseAccessDelivery(opened) ?? []);
