import type { CommunityId } from '#src/core/contracts/ids.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import type { ControlEdition } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';

const DECODED_AT_ONCE = 25;

/**
 * All stored editions of a community, including superseded ones. Decoded in slices, because large communities have
 * thousands.
 */
export async function loadControlEditions(idHex: CommunityId): Promise<ControlEdition[]> {
  const rumors = await loadPlaneRumors(idHex, 'control');
  const editions: ControlEdition[] = [];
  for (let start = 0; start < rumors.length; start += DECODED_AT_ONCE) {
    await giveWay();
    editions.push(...decodeControlEditions(rumors.slice(start, start + DECODED_AT_ONCE)));
  }
  return editions;
}
