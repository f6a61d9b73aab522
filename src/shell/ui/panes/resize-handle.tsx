'use no memo';

import { type KeyboardEvent, type PointerEvent, useEffect, useEffectEvent, useRef } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  clampPanelWidth,
  PANEL_WIDTH_CONFIG_KEYS,
  PANEL_WIDTHS,
  readPanelWidth,
  setPanelWidth,
  type SidePanel,
} from '../../theme/panel-widths.ts';
import { cn } from '../cn.ts';

const LABELS = {
  channel: { id: 'paneResizeHandle.channel', defaultMessage: 'Resize channel list' },
  member: { id: 'paneResizeHandle.member', defaultMessage: 'Resize member list' },
  thread: { id: 'paneResizeHandle.thread', defaultMessage: 'Resize thread' },
};
const PLACES: Record<SidePanel, string> = {
  channel: 'left-full hidden sidebar:block pointer-fine:block',
  member: '-left-1.5 hidden sidebar:block',
  thread: '-left-1.5 hidden thread:block',
};
const KEY_STEP = 16;

export interface ResizeHandleProps {
  readonly pane: SidePanel;
}

/** A handle over the edge of a panel. While dragging, only the page's CSS property for the width changes. */
export function ResizeHandle({ pane }: ResizeHandleProps) {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const drag = useRef<{ readonly startX: number; readonly startWidth: number }>(undefined);
  const configKey = PANEL_WIDTH_CONFIG_KEYS[pane];
  const stored = useSetting(configKey);
  /** The channel list grows to the right, the other panels to the left. */
  const direction = pane === 'channel' ? 1 : -1;

  const store = (width: number | undefined) =>
    updateConfig((current) => ({
      ...current,
      [configKey]: width === undefined ? undefined : clampPanelWidth(pane, width),
    }));
  const end = () => {
    const ended = drag.current;
    drag.current = undefined;
    delete document.documentElement.dataset.paneResizing;
    return ended;
  };
  const abandon = () => {
    if (end()) setPanelWidth(pane, stored);
  };
  const onUnmount = useEffectEvent(abandon);
  useEffect(() => () => onUnmount(), []);

  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { startX: event.clientX, startWidth: widthOf(pane, event.currentTarget) };
    document.documentElement.dataset.paneResizing = '';
  };
  const onPointerMove = (event: PointerEvent) => {
    if (!drag.current) return;
    setPanelWidth(pane, drag.current.startWidth + direction * (event.clientX - drag.current.startX));
  };
  const onPointerUp = (event: PointerEvent) => {
    const ended = end();
    if (!ended) return;
    if (event.clientX === ended.startX) setPanelWidth(pane, stored);
    else store(ended.startWidth + direction * (event.clientX - ended.startX));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const step = event.key === 'ArrowRight' ? KEY_STEP : event.key === 'ArrowLeft' ? -KEY_STEP : 0;
    if (!step) return;
    event.preventDefault();
    store(widthOf(pane, event.currentTarget) + direction * step);
  };

  return (
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={formatMessage(LABELS[pane])}
      aria-valuemin={PANEL_WIDTHS[pane].min}
      aria-valuemax={PANEL_WIDTHS[pane].max}
      aria-valuenow={stored ?? PANEL_WIDTHS[pane].default}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
      onPointerCancel={abandon}
      onLostPointerCapture={abandon}
      onDoubleClick={() => store(undefined)}
      onKeyDown={onKeyDown}
      className={cn('group absolute inset-y-0 z-10 w-3 cursor-col-resize touch-none outline-none', PLACES[pane])}
    >
      {/* Appears with a delay, so that it doesn't flash when the pointer crosses the edge. */}
      <div
        className={cn(
          'h-full w-1.5 bg-primary opacity-0 transition-opacity duration-120 group-hover:opacity-30 group-hover:delay-150 group-focus-visible:opacity-40',
          pane !== 'channel' && 'mx-auto',
        )}
      />
    </div>
  );
}

/** A thread may be narrower than its stored width, because its share of the window is limited. */
function widthOf(pane: SidePanel, handle: HTMLElement): number {
  const rendered = pane === 'thread' ? (handle.parentElement?.offsetWidth ?? 0) : 0;
  return rendered > 0 ? rendered : readPanelWidth(pane);
}
