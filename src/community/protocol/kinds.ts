// The event kinds of an encrypted community: its layers, their contents, and events published outside of streams.
import type { SealKind } from './types.ts';

export const STREAM_WRAP_KIND = 1059;
/** Relays forward it without storing it. Used for presence and call signals. */
export const EPHEMERAL_STREAM_WRAP_KIND = 21059;
export const ENCRYPTED_SEAL_KIND = 20013;
/** Its content isn't encrypted again inside the wrap, so it can be moved to another stream with its signature. */
export const PLAIN_SEAL_KIND = 20014;

/** A chunk of a key rotation, or any other delivery of keys. */
export const REKEY_KIND = 3303;
export const CONTROL_EDITION_KIND = 3308;

export const GUESTBOOK_MEMBERSHIP_KIND = 3306;
export const GUESTBOOK_KICK_KIND = 3309;
export const GUESTBOOK_SNAPSHOT_KIND = 3312;
/** Only used inside wraps. As a public event, the same number is a community listing. */
export const GUESTBOOK_TIMEOUT_KIND = 3314;
export const GUESTBOOK_NICKNAME_KIND = 3315;

export const CHANNEL_EDIT_KIND = 3302;
/** Data that members keep together: dialogs, definitions, the topics of messages, statistics. */
export const APP_DATA_KIND = 30078;
/** Messages between the instances of a mini-app in a channel. */
export const APP_STATE_KIND = 3310;

export const VOICE_PRESENCE_KIND = 23313;
export const VOICE_MODERATION_KIND = 23314;

export const DIRECT_INVITE_KIND = 3313;
/** The invite links that an account has created, readable only by itself. */
export const INVITE_LIST_KIND = 13303;

/** The subject of a control edition, as the value of its "vsk" tag. */
export const EDITION = {
  metadata: '0',
  legacyRole: '1',
  channel: '2',
  grant: '3',
  banList: '4',
  inviteLinks: '8',
  dissolved: '10',
  pins: '11',
  signal: '12',
  role: '13',
  overwrite: '14',
  category: '15',
  tenure: '16',
  channelSync: '17',
  writerLog: '18',
} as const;

interface StreamRules {
  readonly kinds: readonly number[];
  readonly sealKind: SealKind;
}

/** The kinds allowed in a community's streams. Channels aren't listed; they carry messages in encrypted seals. */
export const STREAM_TABLE = {
  control: { kinds: [CONTROL_EDITION_KIND], sealKind: PLAIN_SEAL_KIND },
  guestbook: {
    kinds: [
      GUESTBOOK_MEMBERSHIP_KIND,
      GUESTBOOK_KICK_KIND,
      GUESTBOOK_SNAPSHOT_KIND,
      GUESTBOOK_TIMEOUT_KIND,
      GUESTBOOK_NICKNAME_KIND,
    ],
    sealKind: ENCRYPTED_SEAL_KIND,
  },
  rekey: { kinds: [REKEY_KIND], sealKind: ENCRYPTED_SEAL_KIND },
  appData: { kinds: [APP_DATA_KIND], sealKind: ENCRYPTED_SEAL_KIND },
} as const satisfies Record<string, StreamRules>;

/** Kinds that are never a channel's message, whatever stream they came from. */
export const PLANE_RUMOR_KINDS: ReadonlySet<number> = new Set(
  Object.values(STREAM_TABLE).flatMap(({ kinds }): readonly number[] => kinds),
);

/** Kinds that determine permissions. They share their floors, and editions of other kinds can't replace them. */
export const RANKED_EDITION_KINDS: ReadonlySet<string> = new Set([
  EDITION.legacyRole,
  EDITION.grant,
  EDITION.banList,
  EDITION.role,
  EDITION.overwrite,
  EDITION.tenure,
  EDITION.channelSync,
]);
