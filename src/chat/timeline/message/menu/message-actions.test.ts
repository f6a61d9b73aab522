import { expect, test } from 'vitest';
import type { ChatMessageProps } from '../types.ts';
import { listMessageActions, type ActionSurroundings } from './message-actions.ts';

const event = { id: 'a', pubkey: 'b', created_at: 1, kind: 9, tags: [], content: 'Hello' };
const act = () => {};
/** A community channel in which the reader may do everything. */
const channel: ChatMessageProps = {
  event,
  canWrite: true,
  canModerate: true,
  permalink: { kind: 'dm', peer: 'c' },
  onReply: act,
  onOpenThread: act,
  onEdit: act,
  onDelete: act,
  onTogglePin: act,
};
const member = { ...channel, canModerate: false, onTogglePin: undefined };

/** Moderation actions are in square brackets, advanced ones in round brackets. */
const menu = (props: ChatMessageProps, around: Partial<ActionSurroundings> = {}) =>
  listMessageActions(props, {
    isOwn: false,
    isTouch: false,
    isSelecting: false,
    extraActions: [],
    authorActions: [],
    hide: act,
    openProfile: act,
    showJson: act,
    startSelectText: act,
    askToDelete: act,
    ...around,
  })
    .map(({ advanced, id, moderation, groupStart }) =>
      moderation ? `[${id}]` : advanced ? `(${id})` : groupStart ? `| ${id}` : id,
    )
    .join(' ');

const own = { isOwn: true };
test.each([
  ['own', member, own, 'reply thread edit | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) | delete'],
  ["someone's", member, {}, 'reply thread | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide]'],
  [
    "someone's, who can receive zaps",
    member,
    { zap: act },
    'reply thread zap | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide]',
  ],
  [
    "someone's, for a moderator",
    channel,
    { authorActions: [{ id: 'ban', label: 'Ban', onSelect: act }] },
    'reply thread pin | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide] [delete] [ban]',
  ],
  [
    "someone's, for a member who can only pin",
    { ...channel, canModerate: false },
    {},
    'reply thread pin | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide]',
  ],
  [
    'disappearing, for a member who can only pin',
    { ...channel, canModerate: false, event: { ...event, tags: [['expiration', '9']] } },
    {},
    'reply thread | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide]',
  ],
  [
    'a poll, for a moderator',
    { ...channel, poll: { tally: {}, vote: act } as unknown as ChatMessageProps['poll'] },
    {},
    'reply thread | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide] [delete]',
  ],
  [
    'own and still being sent',
    { ...member, sendStatus: 'pending' },
    own,
    'reply thread | copy-text (copy-id) (json) | view-profile (copy-npub)',
  ],
  [
    'own and failed, for a moderator',
    { ...channel, sendStatus: 'failed' },
    own,
    'reply thread | copy-text (copy-id) (json) | view-profile (copy-npub) | delete',
  ],
  [
    'own and being edited',
    { ...member, isEditing: true },
    own,
    '| copy-text (copy-id) copy-link (json) | view-profile (copy-npub)',
  ],
  [
    'own and in a thread',
    { ...member, event: { ...event, kind: 1111 }, onOpenThread: undefined },
    own,
    'reply edit | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) | delete',
  ],
  [
    'own and of a kind that cannot be edited',
    { ...member, event: { ...event, kind: 1068 } },
    own,
    'reply thread | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) | delete',
  ],
  ['read-only', { event }, { hide: undefined }, '| copy-text (copy-id) (json) | view-profile (copy-npub)'],
  [
    "someone's, in a chat with reports",
    member,
    { askToReport: act },
    'reply thread | copy-text (copy-id) copy-link (json) | view-profile (copy-npub) [hide] [report]',
  ],
  [
    'own, in a chat with reports',
    { event },
    { ...own, askToReport: act },
    '| copy-text (copy-id) (json) | view-profile (copy-npub)',
  ],
  ['encrypted', { event, rumor: event }, {}, '| copy-text (json) | view-profile (copy-npub) [hide]'],
  ['by a peer without a profile', { event, identityOverride: { name: 'Ada' } }, {}, '| copy-text (json) [hide]'],
  [
    'on a touch screen',
    { event, canWrite: true, onReply: act },
    { isTouch: true },
    'reply | copy-text select-text (copy-id) (json) | view-profile (copy-npub) [hide]',
  ],
  [
    'selected on a touch screen',
    { event, canWrite: true, onReply: act },
    { isTouch: true, isSelecting: true },
    'reply | copy-text (copy-id) (json) | view-profile (copy-npub) [hide]',
  ],
  [
    'without content to forward',
    { event: { ...event, content: ' ' }, onForward: act },
    own,
    '| copy-text (copy-id) (json) | view-profile (copy-npub)',
  ],
] satisfies [string, ChatMessageProps, Partial<ActionSurroundings>, string][])(
  'listMessageActions for a message that is %s',
  (_, props, around, actions) => expect(menu(props, around)).toBe(actions),
);
