import { Plus } from 'lucide-react';
import { useId, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'watchalong.linkPlaceholder', defaultMessage: 'Paste a YouTube or video link' },
  label: { id: 'watchalong.linkLabel', defaultMessage: 'YouTube or video link' },
});

interface AddVideoProps {
  /** Why the last change failed. */
  readonly fault: string | undefined;
  /** Returns false when the video wasn't added. */
  readonly onAdd: (link: string) => boolean;
  readonly onEdit: () => void;
}

export function AddVideo({ fault, onAdd, onEdit }: AddVideoProps) {
  const { formatMessage } = useAppIntl();
  const [link, setLink] = useState('');
  const faultId = useId();
  const isEmpty = link.trim() === '';
  return (
    <form
      className="grid gap-1"
      onSubmit={(event) => {
        event.preventDefault();
        if (!isEmpty && onAdd(link)) setLink('');
      }}
    >
      <div className="flex gap-2">
        <Input
          className="min-w-0 flex-1"
          inputMode="url"
          autoComplete="off"
          spellCheck={false}
          value={link}
          placeholder={formatMessage(MESSAGES.placeholder)}
          aria-label={formatMessage(MESSAGES.label)}
          aria-invalid={fault !== undefined}
          aria-describedby={fault && faultId}
          onChange={(event) => {
            setLink(event.currentTarget.value);
            onEdit();
          }}
        />
        <Button type="submit" disabled={isEmpty} icon={<Plus />}>
          {formatMessage(COMMON_MESSAGES.add)}
        </Button>
      </div>
      {fault && <ErrorLine id={faultId}>{fault}</ErrorLine>}
    </form>
  );
}
