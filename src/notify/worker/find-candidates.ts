// Turns a pushed event into candidates, as a page does with the events of its live subscriptions.
import { hexToBytes } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { eventIdMatches, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { imetaMimeOf, isThreadReply, type NotifyCandidate, textBesideFiles } from '#src/core/wire/notify-candidates.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isValidReactionContent } from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, CommunityChannel } from '#src/community/protocol/types.ts';
import { isRefusal } from '#src/community/sync/opening/opened-wraps.ts';
import { readWrap } from '#src/community/sync/opening/read-wrap.ts';
import { channelCandidates } from '#src/community/sync/wire/channel-candidates.ts';
import { dm17NotifyCandidates } from '#src/dm/inbox/dm-candidates.ts';
import { openDm } from '#src/dm/inbox/opening/open-dm.ts';
import { legacyCandidate } from '#src/dm/legacy/legacy-candidate.ts';
import { LEGACY_MESSAGE_KIND } from '#src/dm/legacy/legacy-messages.ts';
import { isMessageKind } from '#src/dm/protocol/kinds.ts';
import { isEdited } from '#src/groups/messages/edited-messages.ts';
import type { PolicyStream, WorkerNotificationPolicy } from '../push/policy/types.ts';
import type { PushedEvent } from './types.ts';

/** A private message that only the page's signer can decrypt. */
export const ENCRYPTED_DM = 'closed letter';

export function findCandidates(
  { event, relay }: PushedEvent,
  policy: WorkerNotificationPolicy,
  stream: PolicyStream | undefined,
  nowMs: number,
): readonly NotifyCandidate[] | typeof ENCRYPTED_DM {
  if (event.kind === STREAM_WRAP_KIND) {
    if (stream) return fromStream(event, stream, policy.self, nowMs);
    if (!isAddressedTo(event, policy.self)) return [];
    if (policy.sk !== undefined) return fromDm(event, policy.sk, policy.self, nowMs);
    return mayBeMessage(event) ? ENCRYPTED_DM : [];
  }
  // Only their signature proves who has written these.
  if (!eventIdMatches(event) || !signatureEngine().verify(event)) return [];
  if (event.kind === LEGACY_MESSAGE_KIND) return [legacyCandidate(event, policy.self) ?? []].flat();
  return groupCandidate(event, relay, policy.self);
}

function fromStream(wrap: NostrEvent, stream: PolicyStream, self: Pubkey, nowMs: number): NotifyCandidate[] {
  const { channelId, convKey, epoch, pk, postAuthors, sendDenied, wepoch } = stream;
  const opened: ChannelStream = {
    epoch: BigInt(epoch),
    group: { pk, convKey: hexToBytes(convKey), ...(wepoch !== undefined && { restricted: true }) },
    ...(wepoch !== undefined && { writer: { epoch: Number(wepoch), from: 0 } }),
  };
  const channel = { idHex: channelId, streams: [opened] };
  const row = readWrap(wrap, channel);
  if (!row || isRefusal(row)) return [];
  return channelCandidates(
    [row],
    {
      ...stream,
      relays: [],
      // No other fields are used here.
      channel: channel as Partial<CommunityChannel> as CommunityChannel,
      communityIdHex: stream.communityId,
      banned: new Set(stream.banned),
      mentionEveryoneAuthors: new Set(stream.mentionEveryoneAuthors),
      sendDenied: new Set(sendDenied),
      // Applies to the stream on which the message has arrived.
      postAuthors: postAuthors && new Set(postAuthors),
    },
    self,
    nowMs,
  );
}

/** Invites, new keys and applications come in the same wraps, but declare their kind in a tag. */
function mayBeMessage({ tags }: NostrEvent): boolean {
  const kind = tagValue(tags, 'k');
  return kind === undefined || isMessageKind(Number(kind));
}

function fromDm(wrap: NostrEvent, sk: string, self: Pubkey, nowMs: number): NotifyCandidate[] {
  const result = openDm(wrap, { self, secretKey: hexToBytes(sk), nowSecs: Math.floor(nowMs / 1000) });
  return 'row' in result ? dm17NotifyCandidates([result.row], self) : [];
}

const GROUP_KINDS: readonly number[] = [CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND];

/** Messages of relay groups aren't encrypted. */
function groupCandidate(event: NostrEvent, relay: string | undefined, self: Pubkey): NotifyCandidate[] {
  const { content, created_at, id, kind, pubkey, tags } = event;
  const groupId = tags.find(([name]) => name === 'h')?.[1];
  if (!groupId || !GROUP_KINDS.includes(kind)) return [];
  const isReaction = kind === REACTION_KIND;
  if (isReaction && !isValidReactionContent(content)) return [];
  return [
    {
      plane: 'nip29',
      author: pubkey,
      createdAt: created_at,
      mention: isAddressedTo(event, self),
      kind,
      eventId: id,
      roomKey: '',
      readKey: '',
      path: '',
      content: textBesideFiles(content, tags),
      imetaMime: imetaMimeOf(tags),
      threadReply: isThreadReply(kind, tags),
      ...(isReaction && { reaction: true }),
      ...(isEdited(event) && { edited: true }),
      relayUrl: relay,
      groupId,
    },
  ];
}

const isAddressedTo = ({ tags }: NostrEvent, self: Pubkey): boolean =>
  tags.some(([name, value]) => name === 'p' && value === self);
