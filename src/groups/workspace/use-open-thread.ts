import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { useVelkChannel } from './rows/channel-context.ts';

/** Opens a thread of the surrounding channel by the id of its first message. `autoFocus` focuses the composer. */
export function useOpenThread(): (rootId: string, autoFocus?: boolean) => void {
  const room = useVelkChannel()?.room;
  const navigate = useNavigate();
  return (threadRoot, threadAutoFocus = false) => {
    if (room) void navigate(buildRoutePath({ ...room, threadRoot }), { state: { threadAutoFocus } });
  };
}
