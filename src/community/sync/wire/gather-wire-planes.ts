import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { WirePlaneInput } from './types.ts';

/** The control entries and guestbooks of all communities: they are followed however quiet a community is. */
export function gatherWirePlanes(communities: readonly Community[]): WirePlaneInput[] {
  return communities.flatMap((community) => {
    const { idHex, relays, rootEpoch } = community;
    if (relays.length === 0) return [];
    const planes = [
      { plane: 'control', groups: heldControlStreamKeys(community) },
      { plane: 'guestbook', groups: heldGuestbookStreamKeys(community) },
    ] as const;
    registerStreamAuthKeys(
      planes.flatMap(({ groups }) => groups),
      relays,
    );
    return planes.map((own) => ({ ...own, relays, communityIdHex: idHex, refounded: rootEpoch > 0n }));
  });
}
