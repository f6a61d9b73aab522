import { useRef } from 'react';

/** What the pointer has opened leaves the focus where it is; only a keyboard needs it back at the button. */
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
