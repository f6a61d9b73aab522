import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { parseRoutePath, buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';

const QuickSwitcherDialog = lazyPart(
  'page',
  async () => (await import('./quick-switcher-dialog.tsx')).QuickSwitcherDialog,
);

/** Ctrl+K opens the way to everywhere; Alt with an arrow goes to the next channel. */
export function QuickSwitcher() {
  const { user } = useCurrentUser();
  const navigate = useNavigate();
  const route = parseRoutePath(useLocation().pathname);
  const communityId = route?.kind === 'tavrine' ? route.communityId : undefined;
  const channels = useCommunityChannels(useCommunity(communityId));
  const [isOpen, setOpen] = useState(false);

  const step = (direction: 1 | -1): boolean => {
    if (route?.kind !== 'tavrine' || channels.length === 0) return false;
    const at = channels.findIndex(({ idHex }) => idHex === route.channelId);
    const from = at < 0 && direction < 0 ? 0 : at;
    const next = channels[(from + direction + channels.length) % channels.length];
    if (next) void navigate(buildRoutePath({ kind: 'tavrine', communityId: route.communityId, channelId: next.idHex }));
    return true;
  };
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
    const isCommand = ctrlKey || metaKey;
    if (isCommand && !altKey && !shiftKey && key.toLowerCase() === 'k') {
      event.preventDefault();
      setOpen((open) => !open);
    } else if (altKey && !isCommand && !event.defaultPrevented && (key === 'ArrowUp' || key === 'ArrowDown')) {
      if (step(key === 'ArrowDown' ? 1 : -1)) event.preventDefault();
    }
  });
  useEffect(() => {
    if (!user) return undefined;
    const listen = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, [user]);
  return (
    isOpen && (
      <AskedPart onFailure={() => setOpen(false)}>
        <QuickSwitcherDialog onClose={() => setOpen(false)} />
      </AskedPart>
    )
  );
}
