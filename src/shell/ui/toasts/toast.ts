// Short notices at the edge of the screen, from anywhere in the program. `Toaster` shows them; until it has loaded they
// wait here.
import type { ReactElement, ReactNode } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

export type ToastVariant = 'default' | 'success' | 'destructive';

export interface ToastContent {
  readonly title?: ReactNode;
  readonly description?: ReactNode;
  /** A `ToastAction`. */
  readonly action?: ReactElement;
  readonly variant?: ToastVariant;
  /** Milliseconds; Infinity keeps it until someone closes it. */
  readonly duration?: number;
}

export interface Toast extends ToastContent {
  readonly id: string;
}

export interface ToastHandle {
  readonly id: string;
  /** Replaces the given fields and starts its time anew. A toast that is gone stays gone. */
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

/** One that says the same as one that is still open takes its place, with new time. */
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

/** Says what did not work, and why where the error tells. */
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

/** For components that read better with a hook. */
export const useToast = () => ({ toast });

/** Calls back when there is a toast and no view that draws it. */
export function watchWaitingToasts(listener: () => void): Release {
  onWaiting = listener;
  if (open.size > 0 && !presenter) listener();
  return () => {
    if (onWaiting === listener) onWaiting = undefined;
  };
}

/** The view that draws toasts gets those that are open already. It reports each that has run out. */
export function presentToasts(next: ToastPresenter): Release {
  presenter = next;
  for (const waiting of open.values()) next.show(waiting);
  return () => {
    if (presenter === next) presenter = undefined;
  };
}
