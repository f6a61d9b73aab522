import type { QueryClient } from '@tanstack/react-query';
import type { AppConfig } from '#src/core/config/app-config.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import type { ChannelDelivery } from './channel-delivery.ts';

/** Who writes where, and with what. */
export interface ChannelSender {
  readonly user: SignedInUser;
  readonly community: Community;
  readonly channel: CommunityChannel;
  /** Absent until the community's entries have been read. */
  readonly state: ControlState | undefined;
  readonly settings: Pick<AppConfig, 'definitions' | 'definitionsAutoAttach'>;
  readonly queryClient: QueryClient;
  readonly delivery: ChannelDelivery;
  /** The account's secret key, where it lies on this device. */
  readonly localSecret: Uint8Array | undefined;
}
