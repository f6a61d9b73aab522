import type { PushPrefs } from '#src/core/config/app-config.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { MediaPolicy } from '#src/core/media/media-policy.ts';
import type { MessageCatalog } from '#src/i18n/catalogs.ts';
import type { CommunityNotificationSub, DmLevels, NotificationStream } from '../../config/types.ts';

/** One address of a channel, with the rules for messages that arrive there. */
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

/** The rules and texts for the service worker's notifications. The members keep this order in JSON. */
export interface WorkerNotificationPolicy {
  /** How to notify about messages from strangers. */
  readonly policy: PushPrefs['dmRequests'];
  readonly self: Pubkey;
  readonly knownPeers: readonly string[];
  readonly knownConversations: readonly string[];
  readonly mutedPeers: readonly string[];
  /** Whether everything known about the account's contacts was loaded. */
  readonly dmReady: boolean;
  readonly directMessages: boolean;
  readonly dmLevels: DmLevels;
  readonly tavrineReady: boolean;
  readonly tavrine: readonly PolicyStream[];
  /** Hex; only if the account's key is on this device. Without it, private messages can't be decrypted. */
  readonly sk?: string;
  readonly mediaPolicy: MediaPolicy;
  readonly profileRelays: readonly RelayUrl[];
  /** Only for a language whose texts were loaded. */
  readonly locale?: string;
  readonly messages?: MessageCatalog;
}

/** Additional data that isn't part of the policy's format. */
export interface WorkerNotes {
  /** The names of rooms, by channel id. */
  readonly rooms: Readonly<Record<string, { readonly community: string; readonly channel: string }>>;
  /** By group id, because a push message may not name the relay. */
  readonly groupRelays: Readonly<Record<string, RelayUrl>>;
  readonly prefs: PushPrefs;
  /** Users whose avatars may be loaded for private messages. Missing in older builds. */
  readonly chosenPeers?: readonly string[];
  /** The text for incoming calls, in the user's language. Missing in older builds. */
  readonly incomingCall?: string;
  /** Missing in older builds. */
  readonly mutedWords?: readonly string[];
  /** How far relay time is ahead of the device clock. Missing in older builds. */
  readonly clockOffsetMs?: number;
  /** The authors whose blocklist applies. Missing in older builds. */
  readonly blocklistAuthors?: readonly Pubkey[];
}
