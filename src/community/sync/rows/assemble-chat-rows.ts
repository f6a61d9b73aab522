import { compareTexts } from '#src/core/compare-texts.ts';
import { parseAuthorityTag } from '#src/community/protocol/authority.ts';
import { isMessageSuppressed } from '#src/community/protocol/rules/channel-rules.ts';
import {
  CALENDAR_DATE_KIND,
  CALENDAR_RSVP_KIND,
  CALENDAR_TIME_KIND,
  CHAT_MESSAGE_KIND,
  COMMENT_KIND,
  DELETION_KIND,
  ONCHAIN_ZAP_KIND,
  POLL_KIND,
  POLL_RESPONSE_KIND,
  REACTION_KIND,
  TIMER_NOTICE_KIND,
  ZAP_RECEIPT_KIND,
} from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { DEFINITION_TAG } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { disappearTimerOf, isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { EDITABLE_KINDS } from '#src/chat/timeline/fold/editable-kinds.ts';
import { parseRsvpStatus } from '#src/chat/timeline/fold/events/rsvp-status.ts';
import { withoutRemovedFiles } from '#src/chat/timeline/fold/kept-attachments.ts';
import { lastPairMemo } from '#src/chat/timeline/fold/last-pair-memo.ts';
import { screenChat } from './spam/detect-chat-flood.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { PollVote, RsvpEntry } from '#src/chat/timeline/fold/types.ts';
import { foldReactions } from './fold-reactions.ts';
import { foldZaps } from './fold-zaps.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { judgeAnswers } from './judge-answers.ts';
import { judgeOldRows } from './judge-old-rows.ts';
import { orderRepliesAfterParents } from './order-replies-after-parents.ts';
import { isUnsentRow } from '../outbox/outbox-rows.ts';
import { rememberRetraction } from './retracted-reactions.ts';
import { FUTURE_SKEW_MS, MAX_WAIT_MS } from './scheduled-ahead.ts';
import type { ChatDeletion, ChatRow, ChatRowOptions, ChatRowRules, ChatRowSet } from './types.ts';

/**
 * Folds everything that was sent in a channel into what its members see: edits, deletions, reactions and votes are
 * applied to the messages that they name. The order of the rows doesn't matter. Only its author can change a message,
 * unless the rules let others delete it. Invalid rows are ignored.
 */
export function assembleChatRows(
  rows: readonly ChatRow[],
  nowSecs: number,
  rules?: ChatRowRules,
  given: ChatRowOptions = {},
): ChatRowSet {
  const admitted = rows
    .filter(({ author, tags }) => !rules?.banned.has(author) && !isExpired(tags, nowSecs))
    .sort(compareByTime)
    .filter(({ rumorId }, index, sorted) => rumorId !== sorted[index - 1]?.rumorId);
  const answers = given.answers?.filter(({ author }) => !rules?.banned.has(author));
  const { awaited, counted, doubtful } = judgeOldRows(admitted, standingFor(given), answers);
  const ofKind = (...kinds: readonly number[]) => counted.filter(({ kind }) => kinds.includes(kind));

  const written = ofKind(CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND);
  const options = { ...given, ...judgeAnswers(given, written) };

  const heard = (...kinds: readonly number[]) =>
    ofKind(...kinds).filter((row) => row.author === options.self || !options.isSilenced?.(row));

  const deletions = collectDeletions(ofKind(DELETION_KIND));
  const isDeletedByAuthor = ({ rumorId, author }: ChatRow) =>
    deletions.get(rumorId)?.some(({ deleter }) => deleter === author) === true;
  const isDeleted = (row: ChatRow) =>
    isDeletedByAuthor(row) ||
    deletions
      .get(row.rumorId)
      ?.some((deletion) => rules?.canDelete?.(deletion.deleter, row.author, deletion, row.channelIdHex)) === true;

  const edited = applyEdits(written, ofKind(CHANNEL_EDIT_KIND), options.hold);
  const removed = new Set(edited.filter(isDeleted));
  const standing = edited.filter((row) => !removed.has(row));
  const { shown, nextRevealMs } = holdBack(standing, nowSecs, options.hold);
  // A calendar can't collapse events, so those by members who may not write here are left out.
  const isOff = (event: ChatRow) => isDeleted(event) || isMessageSuppressed(options, event, options.self);
  // Every member may zap, but the comment is text, which not everyone may post in every channel.
  const mayComment = (zap: ChatRow) => {
    const { author, channelIdHex } = zap;
    const text = { ...zap, kind: CHAT_MESSAGE_KIND };
    const isHeld = channelIdHex !== undefined && rules?.holdsPost?.(author, channelIdHex) && options.hold?.(text);
    return !isHeld && (author === options.self || !options.collapse?.(text));
  };

  return {
    messages: orderRepliesAfterParents(shown),
    awaited,
    nextRevealMs,
    ...(options.showsSpam ? NOTHING_AWAY : quarantine(shown, rules, doubtful, options)),
    reactions: foldReactions(heard(REACTION_KIND), isDeletedByAuthor),
    zaps: foldZaps(ofKind(ZAP_RECEIPT_KIND, ONCHAIN_ZAP_KIND), mayComment),
    pollVotes: collectVotes(heard(POLL_RESPONSE_KIND)),
    calendarEvents: holdBack(ofKind(CALENDAR_DATE_KIND, CALENDAR_TIME_KIND), nowSecs, isOff).shown,
    rsvps: collectRsvps(heard(CALENDAR_RSVP_KIND)),
    timerNotices: ofKind(TIMER_NOTICE_KIND).filter(
      (row) => disappearTimerOf(row) !== undefined && rules?.canSetTimer?.(row.author) !== false,
    ),
    removed: [...removed],
  };
}

/** Users who are still here were given each later key, even while the member lists that say so are being loaded. */
const standingFor = ({ self, standing }: ChatRowOptions): ChatRowOptions['standing'] =>
  standing &&
  ((row) => {
    const judged = standing(row);
    if (row.author !== self) return judged;
    if (judged === 'awaited') return 'counts';
    return judged === 'late' ? 'overdue' : judged;
  });

/** Rows with the same time are sorted by id, so that every device folds alike. */
const compareByTime = (a: ChatRow, b: ChatRow): number => a.ms - b.ms || compareTexts(a.rumorId, b.rumorId);

interface Deletion extends ChatDeletion {
  readonly deleter: ChatRow['author'];
}

/** Keeps all deletions of each target: one that the rules reject must not replace another that they accept. */
function collectDeletions(rows: readonly ChatRow[]): Map<string, Deletion[]> {
  const byTarget = new Map<string, Deletion[]>();
  for (const row of rows) {
    const { author: deleter, ms, tags } = row;
    const deletion: Deletion = { deleter, ms, citation: parseAuthorityTag(tags) };
    // An unsent one may still be refused.
    const isRetraction = tagValue(tags, 'k') === String(REACTION_KIND) && !isUnsentRow(row);
    for (const [name, target] of tags) {
      if (name !== 'e' || !target) continue;
      appendTo(byTarget, target, deletion);
      if (isRetraction) rememberRetraction(target, deleter);
    }
  }
  return byTarget;
}

function applyEdits(
  messages: readonly ChatRow[],
  edits: readonly ChatRow[],
  hold: ChatRowOptions['hold'],
): readonly ChatRow[] {
  if (edits.length === 0) return messages;
  const editable = messages.filter(({ kind }) => EDITABLE_KINDS.includes(kind));
  const authors = new Map(editable.map(({ rumorId, author }) => [rumorId as string, author]));
  const newest = new Map<string, ChatRow>();
  for (const edit of edits) {
    const target = firstETagId(edit);
    if (!target || authors.get(target) !== edit.author || hold?.(edit)) continue;
    const known = newest.get(target);
    if (!known || edit.ms > known.ms) newest.set(target, edit);
  }
  return messages.map((message) => {
    const edit = newest.get(message.rumorId);
    return edit ? editedRow(message, edit) : message;
  });
}

const editedRow = lastPairMemo((message: ChatRow, { content, ms, tags }: ChatRow): ChatRow => {
  // Older builds didn't repeat the emoji in edits. Those of the message then stay.
  const bringsEmoji = tags.some(([name]) => name === 'emoji');
  const isReplaced = ([name]: readonly string[]) => name === DEFINITION_TAG || (bringsEmoji && name === 'emoji');
  return {
    ...message,
    content,
    editedMs: ms,
    tags: [
      ...withoutRemovedFiles(message.tags, message.content, content).filter(
        (tag) => tag[0] !== 'edited' && !isReplaced(tag),
      ),
      ...tags.filter(isReplaced),
      ['edited', String(Math.floor(ms / 1000))],
    ],
  };
});

function holdBack(messages: readonly ChatRow[], nowSecs: number, hold: ((row: ChatRow) => boolean) | undefined) {
  const secondEndMs = nowSecs * 1000 + 999;
  const isDue = ({ ms }: ChatRow) => ms <= secondEndMs + FUTURE_SKEW_MS;
  const admitted = hold ? messages.filter((row) => !hold(row)) : messages;
  const next = admitted.find((row) => !isDue(row));
  return {
    shown: next ? admitted.filter(isDue) : admitted,
    nextRevealMs: next && next.ms <= secondEndMs + MAX_WAIT_MS ? next.ms : undefined,
  };
}

type Quarantine = Pick<ChatRowSet, 'quarantined' | 'trusted' | 'paused' | 'ruled' | 'doubtful'>;

const NOTHING_AWAY: Quarantine = {
  quarantined: new Set(),
  trusted: new Set(),
  paused: new Set(),
  ruled: new Set(),
  doubtful: new Set(),
};

function quarantine(
  shown: readonly ChatRow[],
  rules: ChatRowRules | undefined,
  doubtful: ReadonlySet<string>,
  { self, joinTimes, nearby = [], policy, pauseSince = Infinity, collapse, ...options }: ChatRowOptions,
): Quarantine {
  const staff = options.staff ?? rules?.isStaff ?? (() => false);
  const shownIds = new Set(shown.map(({ rumorId }) => rumorId));
  const others = nearby.filter(({ rumorId }) => !shownIds.has(rumorId));
  const all = others.length > 0 ? [...others, ...shown].sort(compareByTime) : shown;
  // Otherwise, people who were locked out could collapse members' messages by copying them.
  const screened = options.standing ? all.filter((row) => options.standing?.(row) !== 'doubtful') : all;
  const { flagged, trusted } = screenChat(screened, { self, staff, policy, joinTimes });
  const fromOthers = shown.filter(({ author }) => author !== self);
  const idsOf = (rows: readonly ChatRow[]) => new Set<string>(rows.map(({ rumorId }) => rumorId));
  const paused = idsOf(fromOthers.filter(({ ms, author }) => ms >= pauseSince * 1000 && !staff(author)));
  const ruled = idsOf(fromOthers.filter((row) => doubtful.has(row.rumorId) || collapse?.(row) === true));
  return { quarantined: new Set([...flagged, ...paused, ...ruled]), trusted, paused, ruled, doubtful };
}

function collectVotes(rows: readonly ChatRow[]): Map<string, PollVote[]> {
  const byPoll = new Map<string, PollVote[]>();
  for (const row of rows) {
    const poll = firstETagId(row);
    const optionIds = row.tags.flatMap(([name, id]) => (name === 'response' && id ? [id] : []));
    if (poll && optionIds.length > 0) appendTo(byPoll, poll, { pubkey: row.author, optionIds, ms: row.ms });
  }
  return byPoll;
}

function collectRsvps(rows: readonly ChatRow[]): Map<string, RsvpEntry[]> {
  const byEvent = new Map<string, RsvpEntry[]>();
  for (const row of rows) {
    const event = firstETagId(row);
    const status = parseRsvpStatus(tagValue(row.tags, 'status'));
    if (event && status) appendTo(byEvent, event, { pubkey: row.author, status, ms: row.ms });
  }
  return byEvent;
}
