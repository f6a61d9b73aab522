'use no memo';

import { useEffect, useRef, type ReactNode } from 'react';
import { IconButton } from '../inputs/icon-button.tsx';
import { LaterPart } from './later-part.tsx';

export interface EarlyButtonProps {
  readonly label: string;
  readonly icon: ReactNode;
  readonly className: string;
  /** A `lazyPart` whose last button is the real one. */
  readonly children: ReactNode;
}

/** A button that is shown before its code has loaded. A press meanwhile is carried out afterwards. */
export function EarlyButton({ children, className, icon, label }: EarlyButtonProps) {
  const frame = useRef<HTMLSpanElement>(null);
  const early = useRef({ isPressed: false, hasFocus: false });
  const onArrival = () => {
    const button = [...(frame.current?.querySelectorAll('button') ?? [])].at(-1);
    const { hasFocus, isPressed } = early.current;
    if (hasFocus) button?.focus({ preventScroll: true });
    if (!isPressed) return;
    // Menus open by key press, other buttons react to the click.
    button?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    button?.click();
  };
  const place = (
    <IconButton
      label={label}
      className={className}
      onFocus={() => void (early.current.hasFocus = true)}
      onBlur={() => void (early.current.hasFocus = false)}
      onClick={() => void (early.current.isPressed = true)}
    >
      {icon}
    </IconButton>
  );
  return (
    <span ref={frame} className="contents">
      <LaterPart place={place}>
        {children}
        <Arrival onArrival={onArrival} />
      </LaterPart>
    </span>
  );
}

function Arrival({ onArrival }: { readonly onArrival: () => void }): null {
  // oxlint-disable-next-line react/exhaustive-deps -- once, with the buttons around it
  useEffect(onArrival, []);
  return null;
}
