import { useSetting } from '#src/core/config/use-setting.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';

/** Whether the members stand beside the conversation. People with a mouse see them unless they have said no. */
export function useMembersVisible(): boolean {
  const isTouch = useIsCoarsePointer();
  return useSetting('memberListVisible') ?? !isTouch;
}
