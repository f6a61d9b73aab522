import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

/** Whether the channel is listed as a topic. The main chat and voice channels aren't. */
export const isTopic = ({ idHex, view }: Pick<CommunityChannel, 'idHex' | 'view'>): boolean =>
  view !== 'voice' && idHex !== MAIN_CHANNEL_ID;
