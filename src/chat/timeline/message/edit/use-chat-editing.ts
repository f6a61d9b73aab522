import { useLayoutEffect, useState } from 'react';
import { isNotAllowedHereError } from '#src/core/contracts/errors.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { EDITABLE_KINDS } from '#src/chat/timeline/fold/editable-kinds.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const MESSAGES = messageDescriptorMap({
  failedTitle: { id: 'useChatEditing.failedTitle', defaultMessage: 'Edit failed' },
  failedDescription: { id: 'useChatEditing.failedDescription', defaultMessage: 'Could not publish the edit.' },
});

export interface ChatEditingOptions {
  /** Publishes the edit. */
  readonly edit: (message: TimelineMessage, text: string) => void | Promise<void>;
  /** Oldest first. */
  readonly messages: readonly TimelineMessage[];
  /** The signed-in user's public key. */
  readonly self: string | undefined;
  /** Whether the message is still being sent. */
  readonly isPending?: ((id: string) => boolean) | undefined;
  /** Scrolls to a message anywhere in the conversation. */
  readonly reveal?: ((id: string) => void) | undefined;
}

interface EditingState {
  readonly editingId?: string | undefined;
  /** The texts of failed edits, by message id. */
  readonly unsaved: ReadonlyMap<string, string>;
}

/**
 * Manages which message of a chat is being edited. The returned functions never change, so they cause no row to render
 * again.
 */
export function useChatEditing(options: ChatEditingOptions) {
  const [{ editingId, unsaved }, setState] = useState<EditingState>({ unsaved: new Map() });
  const [editing] = useState(() => createEditing(options, setState));
  useLayoutEffect(() => editing.use(options));
  const { startEditing, cancelEditing, handleEditSubmit, editLast } = editing;
  return {
    editingId,
    /** The text to continue with after a failed edit of this message. */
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
    /** An empty text changes nothing: editing can't delete a message. */
    handleEditSubmit: async (message: TimelineMessage, text: string): Promise<void> => {
      finish(); // Closes the editor without waiting for relays.
      const trimmed = text.trim();
      if (!trimmed || trimmed === message.content.trim()) return;
      try {
        await latest.edit(message, trimmed);
      } catch (error) {
        toast({
          title: translate(MESSAGES.failedTitle),
          description: isNotAllowedHereError(error) ? error.message : translate(MESSAGES.failedDescription),
          variant: 'destructive',
        });
        setState(({ editingId = message.id, unsaved }) => ({
          editingId,
          unsaved: new Map(unsaved).set(message.id, text),
        }));
      }
    },
    /** For the arrow key in an empty composer. Returns false if there is nothing to edit. */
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
