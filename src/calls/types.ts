// Types that all parts of a call share.
import type { Hex64, Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

/** The origin of a voice broker, as `normalizeBrokerUrl` returns it. */
export type BrokerOrigin = string;

/** The media server's name for one connection of a person. */
export type MediaIdentity = string;

export interface TavrineCallTarget {
  readonly community: Community;
  readonly channel: CommunityChannel;
  readonly broker: BrokerOrigin;
}

export interface DmCallTarget {
  readonly callId: Hex64;
  readonly peer: Pubkey;
  /** Both sides derive the room's keys from it. */
  readonly secretHex: Hex64;
  readonly broker: BrokerOrigin;
}

export interface RelayGroupCallTarget {
  readonly relayUrl: string;
  readonly groupId: string;
}

/** The one call that a device can be in. */
export type ActiveCall =
  | (RelayGroupCallTarget & { readonly tavrine?: undefined; readonly dm?: undefined })
  | (RelayGroupCallTarget & { readonly tavrine: TavrineCallTarget; readonly dm?: undefined })
  | (RelayGroupCallTarget & { readonly tavrine?: undefined; readonly dm: DmCallTarget; readonly dmPeer: Pubkey });

export interface CallIdentity {
  /** The identity itself, while its owner isn't known. */
  readonly pubkey: string;
  readonly verified: boolean;
  /** Members who all claim this identity. */
  readonly claimants?: readonly Pubkey[] | undefined;
  readonly role: 'member' | 'screen-share';
}

export type CallIdentityResolver = (identity: MediaIdentity) => CallIdentity;

/** Shown in the notification that Android displays during a call. */
export interface CallSummary {
  readonly title: string;
  readonly subtitle?: string;
  /** A data URL. */
  readonly icon?: string;
}

export interface VoiceReaction {
  readonly author: Pubkey;
  readonly emoji: string;
  readonly nonce: string;
  readonly ms: number;
}

/** Who is recording, and who doesn't want to be recorded. */
export interface RecordingSignals {
  readonly recorders: ReadonlySet<Pubkey>;
  readonly refusing: ReadonlySet<Pubkey>;
  readonly noRecord: boolean;
  readonly setNoRecord: (isOn: boolean) => void;
  /** Resolves to whether a relay accepted the signal. */
  readonly announce: (isOn: boolean) => Promise<boolean>;
  readonly names: { readonly host: string; readonly channel: string };
}
