// Functions that write in a conversation. The result is shown immediately, and stored on the device until it is
// delivered.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DELETION_KIND, REACTION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { dateAfter, MAX_AHEAD_SECS } from '#src/chat/conversation/date-after.ts';
import { expiresAtFor } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { editDm17Message } from '../protocol/edit-message.ts';
import { APP_UPDATE_KIND, PRIVATE_MESSAGE_KIND } from '../protocol/kinds.ts';
import { arrivalTimeOf, placeInSecond } from '../protocol/rumor.ts';
import {
  dm17DeletionTags,
  dm17ExternalContentTags,
  dm17MessageTags,
  dm17ReactionTags,
  dm17TimerTags,
} from '../protocol/rumor-tags.ts';
import { storeOwnRumors } from '../store/store-rows.ts';
import type { AppUpdateInfo, Dm17RumorRow, DmConversationKey } from '../types.ts';
import { getDmOutboxEntry, isOverdue, unsentDmsOf } from './dm-outbox.ts';
import { discardDm, newRumor, sendDm, writeAnew } from './send-dm.ts';
import type { DmDelivery } from './types.ts';

export interface DmWriter {
  readonly delivery: DmDelivery;
  readonly peers: readonly Pubkey[];
  /** The lifetime of messages in seconds; 0 if they don't expire. */
  readonly lifetimeSecs: number;
  /** The last message that the user sees. */
  readonly latest?: Dm17RumorRow | undefined;
  /** The date of the last update in the same mini-app. */
  readonly lastUpdateSecs?: number | undefined;
}

/** The last message written in each conversation. It may have left the outbox and not be rendered yet. */
const lastWritten = new BoundedMap<DmConversationKey, Rumor>(100);

export const writeMessage = (writer: DmWriter, content: string, extraTags: readonly string[][] = []): void =>
  write(writer, PRIVATE_MESSAGE_KIND, content, (peers, expiresAt) => dm17MessageTags(peers, { extraTags, expiresAt }));

export const writeAppUpdate = (writer: DmWriter, topic: string, content: string, info?: AppUpdateInfo): void =>
  write(writer, APP_UPDATE_KIND, content, (peers, expiresAt) =>
    dm17ExternalContentTags(peers, topic, { ...info, expiresAt }),
  );

export function writeReaction(
  { delivery, lifetimeSecs, peers }: DmWriter,
  target: { readonly id: string; readonly kind: number },
  content: string,
  emojiTags: readonly string[][],
): void {
  const expiresAt = expiresAtFor(REACTION_KIND, nowSeconds() * 1000, lifetimeSecs);
  const tags = dm17ReactionTags(peers, target.id, target.kind, { emojiTags, expiresAt });
  sendDm(delivery, {
    peers,
    rumors: [newRumor({ kind: REACTION_KIND, content, tags, pubkey: delivery.self })],
  });
}

/** Takes effect on this device immediately, whether or not it is delivered. */
export async function writeDeletion(writer: DmWriter, id: string, kind: number): Promise<void> {
  const unsent = getDmOutboxEntry(id as EventId);
  // The other participants have the message, so it is deleted like any other. The account's own devices get the message
  // and its deletion.
  if (!unsent || unsent.state === 'arrived')
    return writeAtOnce(writer, DELETION_KIND, dm17DeletionTags(writer.peers, id, kind));
  await storeOwnRumors(writer.delivery.self, discardDm(writer.delivery, id as EventId, true));
}

/** The newest change wins. `lastSecs` is the date of the previous one, which may be ahead. */
export const writeTimer = (writer: DmWriter, seconds: number, lastSecs = 0): Promise<void> =>
  writeAtOnce(writer, TIMER_NOTICE_KIND, dm17TimerTags(writer.peers, seconds), Math.max(nowSeconds(), lastSecs + 1));

export function writeEdit(
  { delivery, peers }: DmWriter,
  edited: Dm17RumorRow,
  content: string,
  emojis: readonly CustomEmoji[] = [],
): void {
  const { deletion, replacement } = editDm17Message(edited, peers, content, emojis);
  const unsent = getDmOutboxEntry(edited.rumorId);
  if (unsent && isOverdue(unsent)) return writeAnew(delivery, unsent, replacement);
  sendDm(delivery, { peers, rumors: [replacement, deletion], replaces: edited.rumorId });
}

function write(
  { delivery, lastUpdateSecs = 0, latest, lifetimeSecs, peers }: DmWriter,
  kind: number,
  content: string,
  tagsFor: (peers: readonly Pubkey[], expiresAt: number | undefined) => string[][],
): void {
  const key = joinPeerKey(peers);
  const last = lastWritten.get(key);
  // `latest` may not include messages written just before this one.
  const unsent = unsentDmsOf(delivery.self, key).map(({ entry }) => entry.rumors[0]!);
  const own = last?.pubkey === delivery.self ? [...unsent, last] : unsent;
  const seenSecs = Math.max(latest ? arrivalTimeOf(latest) : 0, lastUpdateSecs);
  const createdAt = dateAfter(Math.max(seenSecs, ...own.map(({ created_at: at }) => at)));
  const tags = [
    ...tagsFor(peers, expiresAtFor(kind, createdAt * 1000, lifetimeSecs)),
    ...(createdAt >= nowSeconds() + MAX_AHEAD_SECS ? [['ms', `${placeAfter(own, createdAt)}`]] : []),
  ];
  const rumor = newRumor({ kind, content, tags, createdAt, pubkey: delivery.self });
  lastWritten.renew(key, rumor);
  sendDm(delivery, { peers, rumors: [rumor], firstContact: !latest });
}

/**
 * If messages are written faster than they can be dated apart, several share a second. Returns the next position within
 * it.
 */
function placeAfter(others: readonly Rumor[], createdAt: number): number {
  const places = others.flatMap((rumor) => (rumor.created_at === createdAt ? (placeInSecond(rumor) ?? 0) : []));
  return Math.min(999, Math.max(-1, ...places) + 1);
}

async function writeAtOnce(
  { delivery, peers }: DmWriter,
  kind: number,
  tags: string[][],
  createdAt = nowSeconds(),
): Promise<void> {
  const rumor = newRumor({ kind, content: '', tags, createdAt, pubkey: delivery.self });
  sendDm(delivery, { peers, rumors: [rumor] });
  await storeOwnRumors(delivery.self, [rumor]);
}
