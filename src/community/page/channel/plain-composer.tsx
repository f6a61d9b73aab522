import { SendHorizontal } from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toast.ts';

const MESSAGES = messageDescriptorMap({
  send: { id: 'chatComposer.sendMessage', defaultMessage: 'Send message' },
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
});

export interface PlainComposerProps {
  readonly placeholder: string;
  readonly sendOverride: (content: string, tags: string[][]) => Promise<void>;
  readonly onTyping: () => void;
}

/** Text and nothing else. A text that could not be sent comes back. */
export function PlainComposer({ onTyping, placeholder, sendOverride }: PlainComposerProps) {
  const { formatMessage } = useAppIntl();
  const [text, setText] = useState('');
  const field = useRef<HTMLTextAreaElement>(null);
  const submit = async () => {
    const content = text.trim();
    if (!content) return;
    setText('');
    field.current?.focus();
    try {
      await sendOverride(content, []);
    } catch (error) {
      setText((current) => current || content);
      toast({ title: formatMessage(MESSAGES.notSent), description: String(error), variant: 'destructive' });
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void submit();
  };
  return (
    <div className="mx-4 mb-4 flex items-end gap-0.5 rounded-lg bg-secondary p-1 shadow-[inset_0_0_0_1px_var(--line)] focus-within:shadow-[inset_0_0_0_1px_var(--line-field)] max-sidebar:mx-2 max-sidebar:mb-2">
      <textarea
        ref={field}
        rows={1}
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={(event) => {
          const { value } = event.target;
          if (value.length > text.length) onTyping();
          setText(value);
        }}
        onKeyDown={onKeyDown}
        className="field-sizing-content max-h-50 min-w-0 flex-1 resize-none bg-transparent px-2 py-1.75 text-base outline-none"
      />
      <button
        type="button"
        disabled={!text.trim()}
        aria-label={formatMessage(MESSAGES.send)}
        onClick={() => void submit()}
        className="icon-btn size-9 rounded-md touch:size-10"
      >
        <SendHorizontal className="size-5" />
      </button>
    </div>
  );
}
