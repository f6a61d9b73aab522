import type { PushPrefs } from '#src/core/config/app-config.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { MessageCatalog } from '#src/i18n/catalogs.ts';
import type { CommunityNotificationSub, DmLevels, NotificationStream } from '../../config/types.ts';

/** One address of a channel, with the rules for what arrives there. */
export type PolicyStream = NotificationStream &
  Pick<
    CommunityNotificationSub,
    | 'communityId'
    | 'channelId'
    | 'banned'
    | 'mentionEveryoneAuthors'
    | 'mentionEveryoneAnyone'
    | 'roleMentions'
    | 'roleMentionAuthors'
    | 'clockOffsetMs'
    | 'sendDenied'
    | 'postAuthors'
    | 'timeouts'
    | 'nicknames'
    | 'joinedAtMs'
  > & { readonly mentionOnly: boolean; readonly muted: boolean; readonly answersOnly?: true | undefined };

/** By what the service worker decides and words its notifications. Its members keep this order in JSON. */
export interface WorkerNotificationPolicy {
  /** What becomes of messages from strangers. */
  readonly policy: PushPrefs['dmRequests'];
  readonly self: Pubkey;
  readonly knownPeers: readonly string[];
  readonly knownConversations: readonly string[];
  readonly mutedPeers: readonly string[];
  /** All that is known of the account's people has been read. */
  readonly dmReady: boolean;
  readonly directMessages: boolean;
  readonly dmLevels: DmLevels;
  readonly tavrineReady: boolean;
  readonly tavrine: readonly PolicyStream[];
  /** Hex; only of an account whose key lies on this device. Without it private messages stay closed. */
  readonly sk?: string;
  readonly mediaPolicy: MediaPolicy;
  readonly profileRelays: readonly RelayUrl[];
  /** Only in a language whose texts have been loaded. */
  readonly locale?: string;
  readonly messages?: MessageCatalog;
}

/** What the policy has no place for. */
export interface WorkerNotes {
  /** What rooms are called, by channel. */
  readonly rooms: Readonly<Record<string, { readonly community: string; readonly channel: string }>>;
  /** By group: a push may come without its relay. */
  readonly groupRelays: Readonly<Record<string, RelayUrl>>;
  readonly prefs: PushPrefs;
  /** Whose pictures private messages may load. Older builds have left them out. */
  readonly chosenPeers?: readonly string[];
  /** Older builds have left them out. */
  readonly mutedWords?: readonly string[];
  /** How far the relays' clock is ahead of the device's. Older builds have left it out. */
  readonly clockOffsetMs?: number;
  /** Whose list of blocked people counts. Older builds have left it out. */
  readonly blocklistAuthors?: readonly Pubkey[];
}
