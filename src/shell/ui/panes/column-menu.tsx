// The menu that expands below the name at the top of a column.
import type { LucideIcon } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type RefObject } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { useAndroidBack } from '../../gestures/back-stack.ts';
import { useLocation } from '../../routes/router.tsx';
import { leaveFocusTo } from '../focus/focus-return.ts';
import { menuRowClass } from '../menus/menu-look.ts';

/**
 * Closes the menu on Back, Escape, a click elsewhere or navigation. `isAsking` means that a confirmation is shown
 * instead of the menu and must be answered first.
 */
export function useColumnMenu(onClose: () => void, isAsking = false) {
  const { pathname } = useLocation();
  const menu = useRef<HTMLDivElement>(null);
  const [opener] = useState(() => document.activeElement);
  /** Called before a dialog opens, so that the dialog returns the focus to the name when it closes. */
  const giveFocusBack = () => {
    if (menu.current && opener instanceof HTMLElement) leaveFocusTo(menu.current, opener);
  };
  const close = useEffectEvent(() => {
    giveFocusBack();
    onClose();
  });
  const [openedAt] = useState(pathname);
  useEffect(() => {
    if (pathname !== openedAt) close();
  }, [pathname, openedAt]);
  useEffect(() => (isAsking ? undefined : watchDismissal(menu, () => close())), [isAsking]);
  useAndroidBack(
    () => {
      giveFocusBack();
      onClose();
      return true;
    },
    !isAsking,
    'overlay',
  );
  const closeAfter = (run: () => void) => () => {
    giveFocusBack();
    run();
    onClose();
  };
  return { menu, giveFocusBack, closeAfter };
}

/**
 * Calls `dismiss` on a click elsewhere, and on Escape if nothing else has handled it. Closing moves the rows below the
 * menu, so on `pointerdown` it would take a row from under the pointer before it is clicked.
 */
function watchDismissal(menu: RefObject<HTMLElement | null>, dismiss: () => void): Release {
  const stop = new AbortController();
  const { signal } = stop;
  document.addEventListener(
    'click',
    ({ target }) => {
      // The name above the menu toggles it by itself.
      const isOwn =
        target instanceof Element && (menu.current?.contains(target) || target.closest('[aria-expanded=true]'));
      if (!isOwn) dismiss();
    },
    { signal, capture: true },
  );
  document.addEventListener('keydown', (event) => event.key === 'Escape' && !event.defaultPrevented && dismiss(), {
    signal,
  });
  return () => stop.abort();
}

export interface ColumnMenuProps {
  readonly menu: RefObject<HTMLDivElement | null>;
  readonly children: ReactNode;
}

export const ColumnMenu = ({ menu, children }: ColumnMenuProps) => (
  <div ref={menu} className="column-wide mb-2 overflow-y-auto border-b border-line p-2">
    {children}
  </div>
);

export interface ColumnMenuRowProps {
  readonly icon: LucideIcon;
  readonly text: string;
  readonly destructive?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

export const ColumnMenuRow = ({
  destructive = false,
  disabled = false,
  icon: Icon,
  onClick,
  text,
}: ColumnMenuRowProps) => (
  <button
    type="button"
    disabled={disabled}
    data-disabled={disabled}
    className={menuRowClass({ destructive }, 'hover:bg-wash-2 touch:min-h-11 touch:text-base [&>.lucide]:size-4.5')}
    onClick={onClick}
  >
    <Icon aria-hidden />
    {text}
  </button>
);
