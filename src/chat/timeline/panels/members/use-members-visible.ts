import { useSetting } from '#src/core/config/use-setting.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';

/** Whether the member list is shown beside the conversation. Defaults to true, except on touch screens. */
export function useMembersVisible(): boolean {
  const isTouch = useIsCoarsePointer();
  return useSetting('memberListVisible') ?? !isTouch;
}
