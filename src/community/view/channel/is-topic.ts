import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

/** Whether it stands among the topics. The main chat is above them, and in a voice channel people talk. */
export const isTopic = ({ idHex, view }: Pick<CommunityChannel, 'idHex' | 'view'>): boolean =>
  view !== 'voice' && idHex !== MAIN_CHANNEL_ID;
