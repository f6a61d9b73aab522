import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { recentGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  deriveBaseRekeyPseudonymKey,
  deriveDissolvedStreamKey,
  deriveRekeyPseudonymKey,
} from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';

/** How often a private channel's key can change before this device checks again. */
const REKEYS_AHEAD = 8;

/**
 * All streams whose keys can be derived from the community's keys alone. Those of channels also require its folded
 * state.
 */
export function derivableStreamKeys(community: Community): StreamKey[] {
  const { heldRoots, id, privateChannels, root, rootEpoch } = community;
  // The founder of a root announces the new keys of channels under the previous root.
  const recentRoots = heldRoots.filter(({ epoch }) => epoch >= rootEpoch - 1n);
  const rekeys = recentRoots.flatMap(({ key }) =>
    privateChannels.flatMap((channel) =>
      Array.from({ length: REKEYS_AHEAD }, (_, index) =>
        deriveRekeyPseudonymKey(key, channel.id, channel.epoch + BigInt(index + 1)),
      ),
    ),
  );
  return [
    ...heldControlStreamKeys(community),
    ...recentGuestbookStreamKeys(community),
    deriveDissolvedStreamKey(id),
    deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n),
    ...rekeys,
  ];
}
