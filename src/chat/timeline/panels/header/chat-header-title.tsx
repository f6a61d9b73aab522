'use no memo';

import type { ReactNode, Ref } from 'react';

/** Renders something in the size that the class determines. */
export type DrawInSize = (className: string) => ReactNode;

export interface ChatHeaderTitleProps {
  /** An icon for the kind of conversation. */
  readonly glyph: DrawInSize;
  readonly title: ReactNode;
  readonly topic?: string | undefined;
  /**
   * The avatar and name of what the conversation belongs to. Shown only where the list of conversations isn't beside
   * it.
   */
  readonly avatar?: ReactNode;
  readonly context?: string | undefined;
  readonly onContextClick?: (() => void) | undefined;
  /** Describes to screen readers where the press leads. */
  readonly contextLabel?: string | undefined;
  readonly ref?: Ref<HTMLDivElement>;
}

/** The title of the open conversation. */
export function ChatHeaderTitle(props: ChatHeaderTitleProps) {
  const { glyph, title, topic, avatar, context, onContextClick, contextLabel, ref } = props;
  const narrow = (
    <>
      <span className="relative flex-none">{avatar}</span>
      <span className="grid min-w-0">
        <span className="truncate text-xs text-muted-foreground">{[context, topic].filter(Boolean).join(' · ')}</span>
        <span className="flex min-w-0 items-center gap-1.5 text-base leading-4.5 font-semibold">
          {glyph('size-4 flex-none')}
          <span className="truncate">{title}</span>
        </span>
      </span>
    </>
  );
  const classes = 'flex min-w-0 items-center gap-2 text-start touch:min-h-11 sidebar:hidden';
  return (
    <div ref={ref} className="min-w-0 flex-1 first:ps-2">
      <div className="flex items-center gap-2 max-sidebar:hidden">
        <span className="relative flex-none text-muted-foreground">{glyph('size-5')}</span>
        <div className="min-w-0">
          <h1 className="truncate text-base leading-4.5 font-semibold">{title}</h1>
          {topic && <div className="truncate text-xs text-muted-foreground">{topic}</div>}
        </div>
      </div>
      {/* The visible title below is inside a button, where it can't be a heading. */}
      <h1 className="sr-only sidebar:hidden">{title}</h1>
      {onContextClick ? (
        <button type="button" onClick={onContextClick} className={classes}>
          {narrow}
          <span className="sr-only">{contextLabel}</span>
        </button>
      ) : (
        <div className={classes}>{narrow}</div>
      )}
    </div>
  );
}
