import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { parseRoutePath, buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useChannelSteps } from './use-channel-steps.ts';

const QuickSwitcherDialog = lazyPart(
  'page',
  async () => (await import('./quick-switcher-dialog.tsx')).QuickSwitcherDialog,
);

/** Ctrl+K opens the search for everything; Alt with an arrow key opens the next channel. */
export function QuickSwitcher() {
  const { user } = useCurrentUser();
  const navigate = useNavigate();
  const route = parseRoutePath(useLocation().pathname);
  const communityId = route?.kind === 'tavrine' ? route.communityId : undefined;
  const channels = useCommunityChannels(useCommunity(communityId));
  const [isOpen, setOpen] = useState(false);

  useChannelSteps(
    user && communityId ? channels.map(({ idHex }) => idHex) : [],
    route?.kind === 'tavrine' ? route.channelId : undefined,
    (channelId) => communityId && void navigate(buildRoutePath({ kind: 'tavrine', communityId, channelId })),
  );
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
    if ((ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === 'k') {
      event.preventDefault();
      setOpen((open) => !open);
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
