// All actions for a message. The hover bar, the context menu and the touch sheet show this one list.
import {
  Braces,
  Copy,
  EyeOff,
  Fingerprint,
  Flag,
  Forward,
  KeyRound,
  Link,
  MessageSquareText,
  Pencil,
  Pin,
  PinOff,
  Reply,
  TextSelect,
  Trash2,
  UserRound,
  Zap,
} from 'lucide-react';
import { safeNeventEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { expirationOf } from '../../fold/disappearing/expiration.ts';
import { attachSelectedQuote } from '../../list/quotes/selected-quote.ts';
import { EDITABLE_KINDS } from '../../fold/editable-kinds.ts';
import type { ChatMessageProps, MessageAction } from '../types.ts';

const LABELS = messageDescriptorMap({
  thread: { id: 'chatMessage.replyInThread', defaultMessage: 'Reply in thread' },
  forward: { id: 'chatMessage.forward', defaultMessage: 'Forward message' },
  zap: { id: 'chatMessage.zap', defaultMessage: 'Zap message' },
  edit: { id: 'chatMessage.edit', defaultMessage: 'Edit message' },
  pin: { id: 'chatMessage.pin', defaultMessage: 'Pin message' },
  unpin: { id: 'chatMessage.unpin', defaultMessage: 'Unpin message' },
  copyText: { id: 'chatMessage.copyText', defaultMessage: 'Copy text' },
  selectText: { id: 'chatMessage.selectText', defaultMessage: 'Select text' },
  copyId: { id: 'chatMessage.copyId', defaultMessage: 'Copy message ID' },
  copyLink: { id: 'chatMessage.copyLink', defaultMessage: 'Copy message link' },
  viewJson: { id: 'chatMessage.viewJson', defaultMessage: 'View event JSON' },
  viewProfile: { id: 'chatMessage.viewProfile', defaultMessage: 'View profile' },
  copyNpub: { id: 'chatMessage.copyNpub', defaultMessage: 'Copy profile ID' },
  hide: { id: 'chatMessage.hide', defaultMessage: 'Hide message' },
  report: { id: 'chatMessage.report', defaultMessage: 'Report message' },
  delete: { id: 'chatMessage.delete', defaultMessage: 'Delete message' },
});
const RESULTS = messageDescriptorMap({
  copiedNpub: { id: 'chatMessage.copiedNpub', defaultMessage: 'Copied profile ID' },
});

/** What the list depends on beside the message's own properties. */
export interface ActionSurroundings {
  readonly isOwn: boolean;
  /** Undefined if the author can't receive zaps. */
  readonly zap?: (() => void) | undefined;
  readonly isTouch: boolean;
  /** Several messages are being selected. */
  readonly isSelecting: boolean;
  /** Additional actions of the page around the message. */
  readonly extraActions: readonly MessageAction[];
  /** Moderation actions against the author. */
  readonly authorActions: readonly MessageAction[];
  /** Undefined if nobody is signed in. */
  readonly hide: ((id: string) => void) | undefined;
  /** Undefined if nobody would receive the report. */
  readonly askToReport?: (() => void) | undefined;
  readonly openProfile: (pubkey: string) => void;
  readonly showJson: () => void;
  readonly startSelectText: () => void;
  readonly askToDelete: () => void;
}

export function listMessageActions(props: ChatMessageProps, around: ActionSurroundings): readonly MessageAction[] {
  const { event, canWrite, canModerate, isEditing, isPinned, identityOverride, rumor, sendStatus, permalink } = props;
  const { onReply, onOpenThread, onForward, onEdit, onTogglePin, onDelete } = props;
  const { isOwn, hide } = around;
  const isSettled = !sendStatus;
  const hasText = event.content.trim() !== '';
  const mayAnswer = canWrite && !isEditing;
  const mayDelete = onDelete && ((isOwn && isSettled) || canModerate) && !isEditing;

  const actions: MessageAction[] = [...around.extraActions];
  const offer = (id: string, label: string, icon: MessageAction['icon'], onSelect: () => void, marks = {}) =>
    actions.push({ id, label, icon, onSelect, ...marks });

  if (mayAnswer && onReply) {
    offer('reply', translate(COMMON_MESSAGES.reply), Reply, () => onReply(attachSelectedQuote(event)));
  }
  if (mayAnswer && onOpenThread) {
    offer('thread', translate(LABELS.thread), MessageSquareText, () => onOpenThread(event));
  }
  if (onForward && !isEditing && !props.poll && hasText) {
    offer('forward', translate(LABELS.forward), Forward, () => onForward(event));
  }
  if (around.zap) offer('zap', translate(LABELS.zap), Zap, around.zap);
  if (isOwn && EDITABLE_KINDS.includes(event.kind) && isSettled && onEdit && !isEditing) {
    offer('edit', translate(LABELS.edit), Pencil, () => onEdit(event));
  }
  // A pin shows the text of a message, which doesn't work for polls and calendar events. Disappearing messages can't be
  // pinned because the pin would outlive them.
  const isPinnable = !props.poll && !props.calendar && (isPinned || expirationOf(event.tags) === undefined);
  if (onTogglePin && isSettled && !isEditing && isPinnable) {
    const [label, icon] = isPinned ? [LABELS.unpin, PinOff] : [LABELS.pin, Pin];
    offer('pin', translate(label), icon, () => void onTogglePin(event));
  }

  offer('copy-text', translate(LABELS.copyText), Copy, () => void copyOrToast(event.content), { groupStart: true });
  if (around.isTouch && mayAnswer && onReply && !around.isSelecting && hasText) {
    offer('select-text', translate(LABELS.selectText), TextSelect, around.startSelectText);
  }
  if (!identityOverride && !rumor) {
    const copyId = () => void copyOrToast(messageReference(props));
    offer('copy-id', translate(LABELS.copyId), Fingerprint, copyId, { advanced: true });
  }
  if (permalink && isSettled) {
    const link = buildShareUrl({ ...permalink, messageId: event.id });
    offer('copy-link', translate(LABELS.copyLink), Link, () => void copyOrToast(link));
  }
  offer('json', translate(LABELS.viewJson), Braces, around.showJson, { advanced: true });
  if (!identityOverride) {
    const openProfile = () => around.openProfile(event.pubkey);
    offer('view-profile', translate(LABELS.viewProfile), UserRound, openProfile, { groupStart: true });
    const copyKey = () => void copyNpub(event.pubkey);
    offer('copy-npub', translate(LABELS.copyNpub), KeyRound, copyKey, { advanced: true });
  }

  if (hide && !isEditing && !isOwn) {
    offer('hide', translate(LABELS.hide), EyeOff, () => hide(event.id), { moderation: true });
  }
  if (around.askToReport && !isEditing && !isOwn && !identityOverride) {
    offer('report', translate(LABELS.report), Flag, around.askToReport, { destructive: true, moderation: true });
  }
  if (mayDelete) {
    const place = isOwn ? { groupStart: true } : { moderation: true };
    offer('delete', translate(LABELS.delete), Trash2, around.askToDelete, { destructive: true, ...place });
  }
  if (!isEditing) actions.push(...around.authorActions.map((action) => ({ ...action, moderation: true })));
  return actions;
}

function messageReference({ event: { id, pubkey } }: ChatMessageProps): string {
  const nevent = safeNeventEncode({ id, author: pubkey });
  return nevent ? `nostr:${nevent}` : id;
}

async function copyNpub(pubkey: string): Promise<void> {
  const npub = safeNpubEncode(pubkey);
  if (!npub) return;
  if (await copyOrToast(npub)) toast({ title: translate(RESULTS.copiedNpub) });
}
