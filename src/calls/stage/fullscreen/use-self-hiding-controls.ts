import { useEffect, useState } from 'react';
import { watchActivity } from './watch-activity.ts';

/** Whether the controls over the element are visible. Always false while not enabled. */
export function useSelfHidingControls(element: HTMLElement | null, enabled: boolean): boolean {
  const [isVisible, setVisible] = useState(false);
  useEffect(() => (enabled && element ? watchActivity(element, setVisible) : undefined), [element, enabled]);
  return enabled && isVisible;
}
