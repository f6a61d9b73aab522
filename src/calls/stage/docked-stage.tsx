import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import {
  clampDockedStageHeight,
  loadDockedStageHeight,
  maxDockedStageHeight,
  MIN_STAGE_HEIGHT,
  saveDockedStageHeight,
} from './layout/docked-stage-height.ts';

const MESSAGES = messageDescriptorMap({
  call: { id: 'callStage.call', defaultMessage: 'Call' },
  resize: { id: 'callStage.resize', defaultMessage: 'Resize call pane' },
});

const KEY_STEP = 24;

interface Drag {
  readonly pointerId: number;
  readonly startY: number;
  readonly startHeight: number;
}

/** The stage above the conversation, at a height that the user can change. */
export function DockedStage({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const [height, setHeight] = useState(loadDockedStageHeight);
  const [isDragging, setDragging] = useState(false);
  const drag = useRef<Drag>(undefined);

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, startY: event.clientY, startHeight: height };
    setDragging(true);
  };
  const onPointerMove = ({ pointerId, clientY }: PointerEvent) => {
    const current = drag.current;
    if (current?.pointerId !== pointerId) return;
    setHeight(clampDockedStageHeight(current.startHeight + clientY - current.startY));
  };
  const end = ({ pointerId }: PointerEvent) => {
    if (drag.current?.pointerId !== pointerId) return;
    drag.current = undefined;
    setDragging(false);
    saveDockedStageHeight(height);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowDown' ? KEY_STEP : event.key === 'ArrowUp' ? -KEY_STEP : 0;
    if (!step) return;
    event.preventDefault();
    const next = clampDockedStageHeight(height + step);
    setHeight(next);
    saveDockedStageHeight(next);
  };

  return (
    <section
      aria-label={formatMessage(MESSAGES.call)}
      style={{ height }}
      className={cn(
        'relative flex max-h-[min(85dvh,calc(100dvh-8rem))] flex-col gap-2 border-b border-line bg-card p-2',
        !isDragging && 'transition-[height] duration-200',
      )}
    >
      {children}
      <div
        role="separator"
        tabIndex={0}
        aria-orientation="horizontal"
        aria-label={formatMessage(MESSAGES.resize)}
        aria-valuemin={MIN_STAGE_HEIGHT}
        aria-valuemax={maxDockedStageHeight()}
        aria-valuenow={height}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={end}
        onPointerCancel={end}
        onKeyDown={onKeyDown}
        className="group absolute inset-x-0 -bottom-1.5 z-10 grid h-3 cursor-row-resize touch-none place-items-center outline-none touch:-bottom-3 touch:h-6"
      >
        <div className="h-1 w-12 rounded-full bg-wash-3 transition-colors group-hover:bg-primary group-focus-visible:bg-primary" />
      </div>
    </section>
  );
}
