import { useRef } from 'react';

/**
 * If the pointer opened the picker, closing it leaves the focus alone; only keyboard users need it back on the button.
 */
export function usePickerFocusGuard() {
  const byPointer = useRef(false);
  return {
    triggerProps: {
      onPointerDown: () => void (byPointer.current = true),
      onKeyDown: () => void (byPointer.current = false),
    },
    onCloseAutoFocus: (event: Event): void => {
      if (byPointer.current) event.preventDefault();
    },
  };
}
