import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { usePressDrag } from '#src/shell/gestures/use-press-drag.ts';
import type { ChannelDropTarget } from './channel-layout.ts';
import {
  channelOfRow,
  findRow,
  measureDropTargets,
  type MeasuredDropTarget,
  nearestDropTarget,
  neighbourDropTarget,
  rowOf,
} from './drop-targets.ts';

export interface ChannelDragOptions {
  /** The scrollable list. */
  readonly columnRef: RefObject<HTMLElement | null>;
  /** All channels in the order of the list. */
  readonly order: readonly ChannelId[];
  readonly onDrop: (channelId: ChannelId, target: ChannelDropTarget) => void;
}

/** What to render while a channel is being dragged. */
export interface ChannelDrag {
  readonly channelId: ChannelId;
  readonly pointerY: number;
  readonly target: MeasuredDropTarget | undefined;
  readonly columnX: { readonly left: number; readonly width: number };
}

/**
 * Moves channels by mouse, by touch once a row is armed, and with Alt+Shift+arrow keys. Listens on the list, so that
 * rows need no handlers.
 */
export function useChannelDragAndDrop({ columnRef, onDrop, order }: ChannelDragOptions) {
  const [drag, setDrag] = useState<ChannelDrag>();
  const aimed = useRef<MeasuredDropTarget>(undefined);
  const aim = (channelId: ChannelId, _x: number, pointerY: number) => {
    const column = columnRef.current;
    if (!column) return;
    const { left, width } = column.getBoundingClientRect();
    aimed.current = nearestDropTarget(measureDropTargets(column, order), pointerY);
    setDrag({ channelId, pointerY, target: aimed.current, columnX: { left, width } });
  };
  const end = () => {
    columnRef.current?.removeAttribute('data-arranging');
    aimed.current = undefined;
    setDrag(undefined);
  };
  const { arm, armed, attachContainer, press, shouldSuppressClick } = usePressDrag<ChannelId>({
    touchHold: 'menu',
    onPickup: (...aiming) => {
      // Set before measuring, because it shows additional drop targets that shift the others.
      columnRef.current?.setAttribute('data-arranging', '');
      aim(...aiming);
    },
    onAim: aim,
    onAbort: end,
    onDrop: (channelId) => {
      const target = aimed.current;
      end();
      if (target) onDrop(channelId, target);
    },
  });

  const step = (channelId: ChannelId, direction: -1 | 1) => {
    const column = columnRef.current;
    const target = column && neighbourDropTarget(measureDropTargets(column, order), channelId, direction);
    if (!target) return;
    onDrop(channelId, target);
    // Moving to another category mounts a new row, so the focus has to be restored.
    requestAnimationFrame(() => {
      const row = findRow(column, channelId);
      (row?.querySelector<HTMLElement>('[data-drag-handle]') ?? row)?.focus();
    });
  };
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const row = rowOf(event.target);
    if (!row || !event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
    // Alt with an arrow key opens the next channel. It must not move the focused one for everyone by accident.
    if (!event.shiftKey && !(event.target as Element).closest('[data-drag-handle]')) return;
    event.preventDefault();
    step(channelOfRow(row), event.key === 'ArrowUp' ? -1 : 1);
  });
  const onPointerDown = useEffectEvent((event: PointerEvent) => {
    const row = rowOf(event.target);
    if (!row) return;
    // Touching a handle can only mean dragging, so it needs no arming by the menu.
    if (event.pointerType !== 'mouse' && (event.target as Element).closest('[data-drag-handle]'))
      arm(channelOfRow(row));
    press(event, channelOfRow(row));
  });
  const onClick = useEffectEvent((event: MouseEvent) => {
    // Otherwise, dropping a channel would also open it.
    if (!shouldSuppressClick()) return;
    event.preventDefault();
    event.stopPropagation();
  });
  const attach = useEffectEvent(attachContainer);
  useEffect(() => {
    const column = columnRef.current;
    if (!column) return undefined;
    const release = attach(column);
    const listeners = new AbortController();
    const { signal } = listeners;
    column.addEventListener('pointerdown', (event) => onPointerDown(event), { signal });
    column.addEventListener('keydown', (event) => onKeyDown(event), { signal });
    column.addEventListener('click', (event) => onClick(event), { signal, capture: true });
    return () => {
      listeners.abort();
      release?.();
    };
  }, [columnRef]);

  return { arm, armed, drag, step };
}
