import { useLayoutEffect, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const MESSAGES = messageDescriptorMap({
  failedTitle: { id: 'useChatEditing.failedTitle', defaultMessage: 'Edit failed' },
  failedDescription: { id: 'useChatEditing.failedDescription', defaultMessage: 'Could not publish the edit.' },
});

/** Chat messages, private ones, and the answers in a thread. */
export const EDITABLE_KINDS = [9, 14, 1111];

export interface ChatEditingOptions {
  /** Publishes the edit. */
  readonly edit: (message: TimelineMessage, text: string) => void | Promise<void>;
  /** Oldest first. */
  readonly messages: readonly TimelineMessage[];
  /** Who is signed in. */
  readonly self: string | undefined;
  /** Whether the message is still being sent. */
  readonly isPending?: ((id: string) => boolean) | undefined;
  /** Brings a message into view that may lie anywhere in the conversation. */
  readonly reveal?: ((id: string) => void) | undefined;
}

interface EditingState {
  readonly editingId?: string | undefined;
  /** Texts of edits that have failed, by message. */
  readonly unsaved: ReadonlyMap<string, string>;
}

/** Which message of a chat view is being edited. The functions stay the same, so that no row draws again for them. */
export function useChatEditing(options: ChatEditingOptions) {
  const [{ editingId, unsaved }, setState] = useState<EditingState>({ unsaved: new Map() });
  const [editing] = useState(() => createEditing(options, setState));
  useLayoutEffect(() => editing.use(options));
  const { startEditing, cancelEditing, handleEditSubmit, editLast } = editing;
  return {
    editingId,
    /** What the editor goes on with after a failure; it belongs to the message being edited. */
    editText: editingId === undefined ? undefined : unsaved.get(editingId),
    startEditing,
    cancelEditing,
    handleEditSubmit,
    editLast,
  };
}

function createEditing(options: ChatEditingOptions, setState: (next: (current: EditingState) => EditingState) => void) {
  let latest = options;
  const setEditingId = (editingId: string | undefined) => setState((current) => ({ ...current, editingId }));
  const finish = () =>
    setState(({ editingId, unsaved }) => ({ unsaved: new Map([...unsaved].filter(([id]) => id !== editingId)) }));
  return {
    use: (next: ChatEditingOptions) => void (latest = next),
    startEditing: (message: TimelineMessage) => setEditingId(message.id),
    cancelEditing: finish,
    /** An empty text changes nothing: it is no way to delete a message. */
    handleEditSubmit: async (message: TimelineMessage, text: string): Promise<void> => {
      finish(); // No relay is waited for with an open editor.
      const trimmed = text.trim();
      if (!trimmed || trimmed === message.content.trim()) return;
      try {
        await latest.edit(message, trimmed);
      } catch {
        toast({
          title: translate(MESSAGES.failedTitle),
          description: translate(MESSAGES.failedDescription),
          variant: 'destructive',
        });
        setState(({ editingId = message.id, unsaved }) => ({
          editingId,
          unsaved: new Map(unsaved).set(message.id, text),
        }));
      }
    },
    /** For the arrow key in an empty composer. False when there is nothing to edit. */
    editLast: (): boolean => {
      const message = lastEditableMessage(latest);
      if (!message) return false;
      setEditingId(message.id);
      latest.reveal?.(message.id);
      return true;
    },
  };
}

const lastEditableMessage = ({ messages, self, isPending }: ChatEditingOptions): TimelineMessage | undefined =>
  messages.findLast(
    ({ id, pubkey, kind }) =>
      self !== undefined && pubkey === self && EDITABLE_KINDS.includes(kind) && !isPending?.(id),
  );
