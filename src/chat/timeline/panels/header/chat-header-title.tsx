'use no memo';

import type { ReactNode, Ref } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

/** Draws something in the size that the class gives it. */
export type DrawInSize = (className: string) => ReactNode;

export interface ChatHeaderTitleProps {
  /** What kind of place it is. */
  readonly glyph: DrawInSize;
  readonly title: ReactNode;
  readonly topic?: string | undefined;
  /** What the place belongs to; both show where the list of places isn't beside it. */
  readonly avatar?: ReactNode;
  readonly context?: string | undefined;
  readonly onContextClick?: (() => void) | undefined;
  /** What the press leads to, for readers. */
  readonly contextLabel?: string | undefined;
  /** Stands over the corner of the glyph or the avatar. */
  readonly indicator?: DrawInSize | undefined;
  readonly className?: string;
  readonly ref?: Ref<HTMLDivElement>;
}

/** Says where the reader is. */
export function ChatHeaderTitle(props: ChatHeaderTitleProps) {
  const { glyph, title, topic, avatar, context, onContextClick, contextLabel, indicator, className, ref } = props;
  const narrow = (
    <>
      <span className="relative flex-none">
        {avatar}
        {indicator?.('absolute -end-1 -bottom-1 size-3.5')}
      </span>
      <span className="grid min-w-0">
        <span className="truncate text-base leading-4.5 font-semibold">{context}</span>
        <span className="flex min-w-0 items-center gap-1 text-xs text-muted-foreground">
          {glyph('size-3 stroke-2')}
          <span className="truncate">
            {title}
            {topic && ` · ${topic}`}
          </span>
        </span>
      </span>
    </>
  );
  const look = 'flex min-w-0 items-center gap-2 text-start touch:min-h-11 sidebar:hidden';
  return (
    <div ref={ref} className={cn('min-w-0 flex-1 first:ps-2', className)}>
      <div className="flex items-center gap-2 max-sidebar:hidden">
        <span className="relative flex-none text-muted-foreground">
          {glyph('size-5')}
          {indicator?.('absolute -end-1 -bottom-1 size-3')}
        </span>
        <div className="min-w-0">
          <h1 className="truncate text-base leading-4.5 font-semibold">{title}</h1>
          {topic && <div className="truncate text-xs text-muted-foreground">{topic}</div>}
        </div>
      </div>
      {/* What stands below names the place inside a button, where it is no heading. */}
      <h1 className="sr-only sidebar:hidden">{title}</h1>
      {onContextClick ? (
        <button type="button" onClick={onContextClick} className={look}>
          {narrow}
          <span className="sr-only">{contextLabel}</span>
        </button>
      ) : (
        <div className={look}>{narrow}</div>
      )}
    </div>
  );
}
