import { useContext } from 'react';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';

/**
 * For content that a pane opens in place, without its own address. While a list covers the pane, Back belongs to the
 * list.
 */
export function useBackCloses(close: () => void, isOpen = true): void {
  const isCovered = useContext(PaneCoveredContext);
  const onBack = () => {
    close();
    return true;
  };
  useAndroidBack(onBack, isOpen && !isCovered, 'overlay');
}
