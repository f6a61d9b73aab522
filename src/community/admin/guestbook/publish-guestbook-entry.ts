import { deviceMs, nowMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import {
  buildJoinRumor,
  buildKickRumor,
  buildLeaveRumor,
  buildNicknameRumor,
  buildTimeoutRumor,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { nextKickMs } from '#src/community/protocol/guestbook/next-guestbook-ms.ts';
import type { InviteAttribution } from '#src/community/protocol/guestbook/types.ts';
import type { Community, EditionAuthority, PlainRumor, StreamRumor } from '#src/community/protocol/types.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { sendToRelays } from '#src/community/sync/rekey/send-key-rumor.ts';
import { loadOwnEntries } from '#src/community/sync/store/plane-rumors.ts';
import { ingestPlaneRumors } from '#src/community/sync/store/store-rumors.ts';
import { GUESTBOOK_RELAY_TIMEOUT_MS } from './publish-guestbook-join.ts';

export const GUESTBOOK_TEXTS = messageDescriptorMap({
  notReady: { id: 'useGuestbook.notReady', defaultMessage: 'Not ready.' },
  dissolved: {
    id: 'useGuestbook.dissolved',
    defaultMessage: 'This community has been dissolved; it accepts no new moderation.',
  },
  nicknameInvalid: {
    id: 'useGuestbook.nicknameInvalid',
    defaultMessage: 'A nickname is at most 32 characters, with no line breaks.',
  },
  noRelayAccepted: { id: 'useGuestbook.noRelayAccepted', defaultMessage: 'No relay accepted the update.' },
});

/** How long a leave is retried if no relay accepts it. */
const LEAVE_RETRY_MS = 604_800_000;

type Pool = Pick<RelayPool, 'relay'>;

export type GuestbookPublishRequest =
  | { readonly type: 'join'; readonly attribution?: InviteAttribution }
  /**
   * `onQueued` is called once the entry is signed and stored. From then on, it will be sent even if the page closes.
   */
  | { readonly type: 'leave'; readonly onQueued?: () => void }
  /** `ms`: the entry's date, by default now. An empty nickname clears the previous one. */
  | {
      readonly type: 'nickname';
      readonly target: Pubkey;
      readonly nick: string;
      readonly ms?: number;
      readonly authority?: EditionAuthority | undefined;
    }
  | {
      readonly type: 'timeout';
      readonly target: Pubkey;
      /** In unix seconds; 0 ends the time-out. */
      readonly until: number;
      readonly ms?: number;
      readonly authority?: EditionAuthority | undefined;
    }
  /** Without `ms`, the kick is dated after the member's last join. */
  | {
      readonly type: 'kick';
      readonly target: Pubkey;
      readonly ms?: number;
      readonly vac?: EditionAuthority | undefined;
    };

/** Signs an entry and publishes it to the community's relays. Rejects with a message for the user. */
export async function publishGuestbookEntry(
  pool: Pool,
  community: Community,
  { pubkey, signer }: SignedInUser,
  request: GuestbookPublishRequest,
  dissolvedAtMs?: number | null,
): Promise<void> {
  const { idHex, relays } = community;
  if (typeof dissolvedAtMs === 'number' && isModeration(request, pubkey)) {
    throw new Error(translate(GUESTBOOK_TEXTS.dissolved));
  }
  if (relays.length === 0) throw new Error(translate(GUESTBOOK_TEXTS.noRelayAccepted));
  const streamKey = currentGuestbookStreamKey(community);
  await relayTimeSettled();
  const joins = request.type === 'kick' ? await loadOwnEntries(idHex, request.target).catch(() => []) : [];
  const wrap = await wrapGuestbookRumor(rumorOf(request, pubkey, joins), streamKey, signer);
  const isLeave = request.type === 'leave';
  if (isLeave) {
    await enqueueOutbox(wrap, undefined, relays, { expiresAt: deviceMs() + LEAVE_RETRY_MS });
    request.onQueued?.();
  }
  // Only a leave is retried in the background. For others, the caller shouldn't have to wait for a relay that never
  // answers.
  const isAccepted = isLeave ? await publishQueued(pool, relays, wrap) : await sendToRelays(pool, relays, wrap);
  if (!isAccepted) throw new Error(translate(GUESTBOOK_TEXTS.noRelayAccepted));
  const isStored = await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], 'guestbook');
  if (isStored) announceWireScopes([communityGuestbookScope(idHex)]);
}

/** Relays that don't accept it now get it later. */
const publishQueued = async (pool: Pool, relays: readonly string[], wrap: NostrEvent): Promise<boolean> =>
  (await deliverEvent(pool, wrap, { relays }, GUESTBOOK_RELAY_TIMEOUT_MS)).accepted.length > 0;

/** Entries about oneself are still accepted in a dissolved community. */
const isModeration = (request: GuestbookPublishRequest, self: Pubkey): boolean =>
  request.type === 'kick' || request.type === 'timeout' || (request.type === 'nickname' && request.target !== self);

/** `joins`: the joins of a member to be kicked. */
function rumorOf(request: GuestbookPublishRequest, self: Pubkey, joins: readonly PlainRumor[]): StreamRumor {
  switch (request.type) {
    case 'join':
      return buildJoinRumor(self, nowMs(), request.attribution);
    case 'leave':
      return buildLeaveRumor(self, nowMs());
    case 'nickname':
      return buildNicknameRumor(self, request.target, request.nick, request.ms ?? nowMs(), request.authority);
    case 'timeout':
      return buildTimeoutRumor(self, request.target, request.until, request.ms ?? nowMs(), request.authority);
    case 'kick':
      return buildKickRumor(self, request.target, request.ms ?? nextKickMs(joins, nowMs()), request.vac);
  }
}
