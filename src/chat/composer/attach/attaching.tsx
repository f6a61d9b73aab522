// Pictures for a message: picked, dropped on the composer, or pasted. Those that are there stand above the text.
import { Plus, Upload } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { AttachmentTray } from './attachment-tray.tsx';
import { useAttachments, type AttachmentsOptions } from './use-attachments.ts';

const MESSAGES = messageDescriptorMap({
  attach: { id: 'chatComposer.attach', defaultMessage: 'Attach' },
  dropFiles: { id: 'chatComposer.dropFiles', defaultMessage: 'Drop files to upload' },
});

export interface AttachingProps extends AttachmentsOptions {
  /** The composer, on which files can be dropped. */
  readonly area: RefObject<HTMLElement | null>;
  /** Where the files stand. */
  readonly tray: HTMLElement | null;
  /** The person goes on writing. */
  readonly onPicked: () => void;
}

export function Attaching({ area, tray, onPicked, ...options }: AttachingProps) {
  const { formatMessage } = useAppIntl();
  const { add, cancel, change, items, remove } = useAttachments(options);
  const input = useRef<HTMLInputElement>(null);
  const isDragged = useFileIntake(area, add);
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
        accept="image/*"
        hidden
        aria-label={formatMessage(MESSAGES.attach)}
        onChange={({ currentTarget }) => {
          add([...(currentTarget.files ?? [])]);
          currentTarget.value = ''; // The same file can be picked again.
          onPicked();
        }}
      />
      {tray &&
        createPortal(
          <>
            <AttachmentTray items={items} onCancel={cancel} onRemove={remove} onChange={change} />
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

/** Files that are dropped on the composer, or pasted while nothing else takes them. */
function useFileIntake(area: RefObject<HTMLElement | null>, add: (files: readonly File[]) => void): boolean {
  const [isDragged, setDragged] = useState(false);
  const take = useEffectEvent((event: DragEvent | ClipboardEvent, data: DataTransfer | null) => {
    const files = [...(data?.files ?? [])].filter(({ type }) => type.startsWith('image/'));
    if (files.length === 0 || event.defaultPrevented) return;
    event.preventDefault();
    add(files);
  });
  useEffect(() => {
    const element = area.current;
    if (!element) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    const hasFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') === true;
    const onDrag = (event: DragEvent) => {
      if (!hasFiles(event)) return;
      event.preventDefault();
      setDragged(true);
    };
    element.addEventListener('dragenter', onDrag, { signal });
    element.addEventListener('dragover', onDrag, { signal });
    element.addEventListener(
      'dragleave',
      ({ relatedTarget }) => {
        if (!element.contains(relatedTarget as Node | null)) setDragged(false);
      },
      { signal },
    );
    element.addEventListener(
      'drop',
      (event) => {
        setDragged(false);
        take(event, event.dataTransfer);
      },
      { signal },
    );
    // The composer that was used last takes what is pasted beside every text box.
    const claim = () => (active = element);
    if (!active?.isConnected) claim();
    element.addEventListener('focusin', claim, { signal });
    element.addEventListener('pointerdown', claim, { signal });
    document.addEventListener(
      'paste',
      (event) => {
        const target = event.target instanceof Element ? event.target : undefined;
        const isHere = target && element.contains(target);
        const isElsewhere = target?.closest('input, textarea, select, [contenteditable]:not([contenteditable=false])');
        if (isHere || (!isElsewhere && active === element)) take(event, event.clipboardData);
      },
      { signal },
    );
    return () => stop.abort();
  }, [area]);
  return isDragged;
}

let active: Element | undefined;
