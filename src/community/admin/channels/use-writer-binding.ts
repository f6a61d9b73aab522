import { useSyncExternalStore } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { canSendInChannel } from '#src/community/sync/keys/writer-binding.ts';
import { subscribeWriterKeys } from '#src/community/sync/keys/writer-keys.ts';

/**
 * Whether the member may currently write in the channel. In a restricted one, this changes when their writer key
 * arrives.
 */
export const useWriterBinding = (
  community: Community | undefined,
  channelId: ChannelId | undefined,
  me: Pubkey | undefined,
  state: ControlState | undefined,
  history: GuestbookHistory | undefined,
): boolean =>
  useSyncExternalStore(subscribeWriterKeys, () => canSendInChannel(state, community?.id, channelId, me, history));
