// Reads the stored keys that members have sent to others.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { REKEY_KIND } from '#src/community/protocol/kinds.ts';
import type { Epoch, Hex64, PlainRumor } from '#src/community/protocol/types.ts';
import { communityStore, toPlainRumor } from './community-store.ts';

/** The rotations to these epochs of these scopes. */
export async function loadRekeyRumorsFor(
  communityIdHex: CommunityId,
  wanted: readonly { readonly scopeIdHex: Hex64; readonly newEpoch: Epoch }[],
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  if (wanted.length === 0) return [];
  const nameOf = (scope: string, epoch: Epoch) => `${scope.toLowerCase()}:${epoch}`;
  const names = new Set(wanted.map(({ scopeIdHex, newEpoch }) => nameOf(scopeIdHex, newEpoch)));
  const scopes = [...new Set(wanted.map(({ scopeIdHex }) => scopeIdHex.toLowerCase()))];
  const rumors = await communityStore(communityIdHex).query([{ kinds: [REKEY_KIND], '#scope': scopes }], options);
  return rumors
    .filter(({ tags }) => {
      const epoch = tagValue(tags, 'newepoch') ?? '';
      return /^\d+$/.test(epoch) && names.has(nameOf(tagValue(tags, 'scope') ?? '', BigInt(epoch)));
    })
    .map(toPlainRumor);
}

/** Keys and read access sent to members, by scope. */
export async function loadDeliveryRumors(
  communityIdHex: CommunityId,
  scopes: readonly Hex64[],
  options?: QueryOptions,
): Promise<PlainRumor[]> {
  const rumors = await communityStore(communityIdHex).query([{ kinds: [REKEY_KIND], '#scope': [...scopes] }], options);
  return rumors.filter(({ tags }) => tagValue(tags, 'delivery') !== undefined).map(toPlainRumor);
}
