import { useEffect } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { registerStreamAuthKeys, showStreams } from '#src/core/relay/stream-auth.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { recentGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';
import { secretStreamKeys } from '#src/community/sync/channels/living-streams.ts';

/**
 * Only the open channel and the community's own streams authenticate first. The live subscription does the same later for
 * the hundreds of other channels that a large community has.
 */
export function useStreamAuthFor(community: Community | undefined, channel: CommunityChannel | undefined): void {
  useEffect(() => {
    if (!community) return undefined;
    return showKeys([...heldControlStreamKeys(community), ...recentGuestbookStreamKeys(community)], community.relays);
  }, [community]);
  useEffect(() => {
    if (!community || !channel) return undefined;
    return showKeys(secretStreamKeys(channel), community.relays);
  }, [community, channel]);
}

function showKeys(keys: readonly StreamKey[], relays: readonly string[]): Release {
  const secretKeys = keys.filter(({ sk }) => sk !== undefined);
  const hide = showStreams(secretKeys.map(({ pk }) => pk));
  registerStreamAuthKeys(secretKeys, relays);
  return hide;
}
