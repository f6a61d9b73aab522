import { useContext, type ReactNode } from 'react';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { StrangersMedia } from '#src/dm/ui/people/strangers-media.tsx';
import { MediaHoldContext, useIsMediaRevealed } from '#src/media/hold/media-hold.ts';
import { backgroundFor } from '#src/shell/routes/overlays.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';

interface HeldProfileMediaProps {
  readonly pubkey: string;
  readonly children: ReactNode;
}

/** Holds back the same media as the messages on the page beneath, until the reader asks for it. */
export function HeldProfileMedia({ pubkey, children }: HeldProfileMediaProps) {
  const route = parseRoutePath(backgroundFor(useLocation()).pathname);
  const community = useCommunity(route?.kind === 'tavrine' ? route.communityId : undefined);
  const media = <RevealedMedia pubkey={pubkey}>{children}</RevealedMedia>;
  if (route?.kind === 'dm') return <MediaInMessages pubkey={pubkey}>{media}</MediaInMessages>;
  if (!community) return children;
  return <CommunityMediaPolicyProvider community={community}>{media}</CommunityMediaPolicyProvider>;
}

function MediaInMessages({ pubkey, children }: HeldProfileMediaProps) {
  const { user } = useCurrentUser();
  const { isChosen } = useKnownPeers();
  return <StrangersMedia isStranger={pubkey !== user?.pubkey && !isChosen(pubkey, false)}>{children}</StrangersMedia>;
}

const showAll = () => true;

function RevealedMedia({ pubkey, children }: HeldProfileMediaProps) {
  const isRevealed = useIsMediaRevealed(pubkey);
  const hold = useContext(MediaHoldContext);
  const showsAvatar = useContext(ShowAvatarsContext);
  return (
    <MediaHoldContext value={isRevealed ? undefined : hold}>
      <ShowAvatarsContext value={isRevealed ? showAll : showsAvatar}>{children}</ShowAvatarsContext>
    </MediaHoldContext>
  );
}
