import type { QueryClient } from '@tanstack/react-query';
import type { AppConfig } from '#src/core/config/app-config.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import type { ChannelDelivery } from './channel-delivery.ts';

/** Everything needed to send messages to a channel. */
export interface ChannelSender {
  readonly user: SignedInUser;
  readonly community: Community;
  readonly channel: CommunityChannel;
  /** `undefined` until the community's entries have been loaded. */
  readonly state: ControlState | undefined;
  readonly settings: Pick<AppConfig, 'definitions' | 'definitionsAutoAttach'>;
  readonly queryClient: QueryClient;
  readonly delivery: ChannelDelivery;
  /** The account's secret key, if it is stored on this device. */
  readonly localSecret: Uint8Array | undefined;
}
