// Files for a message: picked, dropped on the composer, or pasted. Those that are there stand above the text.
import { Plus, Upload } from 'lucide-react';
import { useRef, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import type { ComposerDraft } from '../draft/use-composer-draft.ts';
import { AttachmentTray } from './attachment-tray.tsx';
import { useAttachments, type AttachmentsOptions } from './use-attachments.tsx';
import { useFileIntake } from './use-file-intake.ts';

const MESSAGES = messageDescriptorMap({
  attach: { id: 'chatComposer.attach', defaultMessage: 'Attach' },
  dropFiles: { id: 'chatComposer.dropFiles', defaultMessage: 'Drop files to upload' },
});

export interface AttachingProps extends AttachmentsOptions {
  /** The composer, on which files can be dropped. */
  readonly area: RefObject<HTMLElement | null>;
  /** Where the files stand. */
  readonly tray: HTMLElement | null;
  readonly draft: ComposerDraft;
  /** The person goes on writing. */
  readonly onPicked: () => void;
}

export function Attaching({ area, tray, draft, onPicked, ...options }: AttachingProps) {
  const { formatMessage } = useAppIntl();
  const { cancel, change, editor, enqueue, items, remove } = useAttachments(options);
  const input = useRef<HTMLInputElement>(null);
  const isDragged = useFileIntake(area, enqueue, onPicked);
  const removeWithLine = (url: string) => {
    remove(url);
    const lines = draft.text.split('\n');
    if (lines.some((line) => line.trim() === url)) {
      draft.setText(lines.filter((line) => line.trim() !== url).join('\n'));
    }
  };
  return (
    <>
      <IconButton
        label={formatMessage(MESSAGES.attach)}
        onClick={() => input.current?.click()}
        className="size-9 rounded-md touch:size-11"
      >
        <Plus className="size-5" />
      </IconButton>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        aria-label={formatMessage(MESSAGES.attach)}
        onChange={({ currentTarget }) => {
          enqueue([...(currentTarget.files ?? [])]);
          currentTarget.value = ''; // The same file can be picked again.
          onPicked();
        }}
      />
      {editor}
      {tray &&
        createPortal(
          <>
            <AttachmentTray items={items} onCancel={cancel} onRemove={removeWithLine} onChange={change} />
            {isDragged && (
              <div className="absolute inset-0 z-10 flex items-center justify-center gap-2 rounded-lg bg-popover/90 font-medium">
                <Upload aria-hidden className="size-5" />
                {formatMessage(MESSAGES.dropFiles)}
              </div>
            )}
          </>,
          tray,
        )}
    </>
  );
}
