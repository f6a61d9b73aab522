import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { recentGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  deriveBaseRekeyPseudonymKey,
  deriveDissolvedStreamKey,
  deriveRekeyPseudonymKey,
} from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';

/** So many rotations of a private channel can come before this device looks again. */
const REKEYS_AHEAD = 8;

/** Every stream of a community that its keys alone lead to. Those of channels need its folded state as well. */
export function derivableStreamKeys(community: Community): StreamKey[] {
  const { heldRoots, id, privateChannels, root, rootEpoch } = community;
  // Who founds a root replaces the keys of channels under the one before.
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
