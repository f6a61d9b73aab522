// Shows short notices at the edge of the screen. `Toaster` renders them; until it has loaded, they are queued here.
import type { ReactElement, ReactNode } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

export type ToastVariant = 'default' | 'success' | 'destructive';

export interface ToastContent {
  readonly title?: ReactNode;
  readonly description?: ReactNode;
  /** A `ToastAction`. */
  readonly action?: ReactElement;
  readonly variant?: ToastVariant;
  /** In milliseconds; with Infinity it stays until it is closed. */
  readonly duration?: number;
}

export interface Toast extends ToastContent {
  readonly id: string;
}

export interface ToastHandle {
  readonly id: string;
  /** Replaces the given fields and restarts the time. Has no effect if the toast has closed. */
  update(fields: ToastContent): void;
  dismiss(): void;
}

export interface ToastPresenter {
  show(toast: Toast): void;
  dismiss(id: string): void;
}

const open = new Map<string, Toast>();
let presenter: ToastPresenter | undefined;
let onWaiting: (() => void) | undefined;
let count = 0;

/** If an identical toast is still open, it is reused and its time restarts. */
export function toast(content: ToastContent): ToastHandle {
  const id = findSame(content) ?? `toast-${++count}`;
  const show = (next: Toast) => {
    open.set(id, next);
    if (presenter) presenter.show(next);
    else onWaiting?.();
  };
  show({ ...content, id });
  return {
    id,
    update(fields) {
      const current = open.get(id);
      if (current) show({ ...current, ...fields, id });
    },
    dismiss: () => dismissToast(id),
  };
}

/** Reports that something has failed, with the error's message if it has one. */
export const toastFailure = (title: string, error: unknown): ToastHandle =>
  toast({ title, description: error instanceof Error ? error.message : undefined, variant: 'destructive' });

function findSame({ title, description, action }: ToastContent): string | undefined {
  if (action || typeof title !== 'string') return undefined;
  return [...open.values()].find((each) => each.title === title && each.description === description && !each.action)
    ?.id;
}

export function dismissToast(id: string): void {
  if (open.delete(id)) presenter?.dismiss(id);
}

/** Notifies when there is a toast but nothing to render it. */
export function watchWaitingToasts(listener: () => void): Release {
  onWaiting = listener;
  if (open.size > 0 && !presenter) listener();
  return () => {
    if (onWaiting === listener) onWaiting = undefined;
  };
}

/**
 * Registers the view that renders toasts, and passes it those that are already open. The view must call `dismissToast`
 * for each that has expired.
 */
export function presentToasts(next: ToastPresenter): Release {
  presenter = next;
  for (const waiting of open.values()) next.show(waiting);
  return () => {
    if (presenter === next) presenter = undefined;
  };
}
