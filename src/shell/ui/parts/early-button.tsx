'use no memo';

import { useEffect, useRef, useState, type ReactNode } from 'react';
import { IconButton } from '../inputs/icon-button.tsx';
import { LaterPart } from './later-part.tsx';
import { UntilNextInput } from './until-next-input.tsx';

export interface EarlyButtonProps {
  readonly label: string;
  readonly icon: ReactNode;
  readonly className: string;
  /** True if the real button opens a menu to which other parts of the page contribute. It then appears after them. */
  readonly needsPage?: boolean;
  /** A `lazyPart` whose last button is the real one. */
  readonly children: ReactNode;
}

/**
 * A button that is shown before its code has loaded. A press loads the code, by default without waiting for the rest of
 * the page, and is carried out afterwards, unless the user has done something else meanwhile.
 */
export function EarlyButton({ children, className, icon, label, needsPage = false }: EarlyButtonProps) {
  const frame = useRef<HTMLSpanElement>(null);
  const early = useRef({ isPressed: false, hasFocus: false });
  const [isAwaited, setAwaited] = useState(false);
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
    <>
      <IconButton
        // The press replaces the button by an equal one, which has to keep the focus.
        ref={(button) => {
          if (early.current.hasFocus) button?.focus({ preventScroll: true });
        }}
        label={label}
        className={className}
        onFocus={() => void (early.current.hasFocus = true)}
        onBlur={() => void (early.current.hasFocus = false)}
        onClick={() => {
          early.current.isPressed = true;
          setAwaited(true);
        }}
      >
        {icon}
      </IconButton>
      {isAwaited && <UntilNextInput onInput={() => void (early.current.isPressed = false)} />}
    </>
  );
  return (
    <span ref={frame} className="contents">
      <LaterPart place={place} isNeeded={isAwaited && !needsPage}>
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
