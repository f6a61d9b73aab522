import { useEffect, useRef, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';

const MESSAGES = messageDescriptorMap({
  showMore: { id: 'embeddedNote.showMore', defaultMessage: 'Show more' },
  showLess: { id: 'embeddedNote.showLess', defaultMessage: 'Show less' },
});

const COLLAPSED_NOTE_HEIGHT = 260;

/** Clips long quotes, so that they don't displace the reply. */
export function CollapsibleNoteBody({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const content = useRef<HTMLDivElement>(null);
  const [isExpanded, setIsExpanded] = useState(false);
  const [isTall, setIsTall] = useState(false);
  useEffect(() => {
    const element = content.current;
    if (!element) return undefined;
    // Also reacts to images that load later.
    const observer = new ResizeObserver(() => setIsTall(element.scrollHeight > COLLAPSED_NOTE_HEIGHT + 1));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <>
      <div
        className={cn('overflow-hidden', isTall && !isExpanded && 'mask-b-from-[calc(100%-3rem)]')}
        style={isExpanded ? undefined : { maxHeight: COLLAPSED_NOTE_HEIGHT }}
      >
        <div ref={content}>{children}</div>
      </div>
      {isTall && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="py-0.5 text-sm font-semibold text-primary hover:underline touch:min-h-8"
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {formatMessage(isExpanded ? MESSAGES.showLess : MESSAGES.showMore)}
        </button>
      )}
    </>
  );
}
