'use no memo';

import { useEffect, useRef, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';

const MESSAGES = messageDescriptorMap({
  readMore: { id: 'chatContent.readMore', defaultMessage: 'Read more' },
  showLess: { id: 'chatContent.showLess', defaultMessage: 'Show less' },
});

/** The clipped height is `max-h-56`. Content that exceeds it by no more than a pixel isn't clipped. */
const MAX_HEIGHT_PX = 225;

export interface CollapsibleContentProps {
  /** Renders the whole content, or only enough to fill the clipped height. */
  readonly draw: (isWhole: boolean) => ReactNode;
  /** Whether `draw(false)` leaves out part of the content. */
  readonly isCut: boolean;
}

/** Long messages are clipped and can be expanded. */
export function CollapsibleContent({ draw, isCut }: CollapsibleContentProps) {
  const { formatMessage } = useAppIntl();
  const content = useRef<HTMLDivElement>(null);
  const [isExpanded, setIsExpanded] = useState(false);
  const [isTall, setIsTall] = useState(true);
  useEffect(() => {
    const element = content.current;
    if (!element) return undefined;
    const observer = new ResizeObserver(() => setIsTall(element.scrollHeight > MAX_HEIGHT_PX));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const overflows = isTall || isCut;
  return (
    <>
      <div
        className={cn(
          'relative overflow-hidden',
          !isExpanded && 'max-h-56',
          !isExpanded && overflows && 'mask-b-from-[calc(100%-3rem)]',
        )}
      >
        <div ref={content}>{draw(isExpanded)}</div>
      </div>
      {overflows && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="py-0.5 text-sm font-semibold touch:min-h-8 text-primary hover:underline"
          onClick={(event) => {
            event.stopPropagation();
            setIsExpanded(!isExpanded);
          }}
        >
          {formatMessage(isExpanded ? MESSAGES.showLess : MESSAGES.readMore)}
        </button>
      )}
    </>
  );
}
