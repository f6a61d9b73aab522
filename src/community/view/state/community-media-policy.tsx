// Determines whose media load automatically. Loading a file reveals the user to the server that hosts it.
import { useState, useSyncExternalStore, type ReactNode } from 'react';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { useBlossomServers, useMediaProxyList } from '#src/core/media/use-media-policy.ts';
import { MediaHoldContext, type MediaHold } from '#src/media/hold/media-hold.ts';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';
import { useTimeUntil } from '#src/chat/timeline/message/row/use-time-until.ts';
import type { Community } from '#src/community/protocol/types.ts';
import {
  isMediaHeldFor,
  nextSightingMaturity,
  sightingsVerdictChanged,
  type SightingsRecord,
} from '#src/community/sync/store/sightings/fold-sightings.ts';
import { getChannelSightings, subscribeSightings } from '#src/community/sync/store/sightings/sightings.ts';
import { isUntrustedMediaHost, trustedMediaHostSet } from '#src/community/sync/store/sightings/trusted-media-hosts.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';

const NOBODY: ReadonlySet<string> = new Set();

export interface CommunityMediaPolicyProviderProps {
  readonly community: Community | undefined;
  /** Users with whom the reader interacts in the channel. */
  readonly trusted?: ReadonlySet<string>;
  readonly children: ReactNode;
}

/** What is known about a community's members. */
type KnownMembers = Pick<Parameters<typeof isMediaHeldFor>[1], 'isStaff' | 'now' | 'sightings' | 'trusted'>;

/** Returns a function that applies the account's settings to members of a community. */
export function useMemberMedia() {
  const mode = useSetting('communityMediaAutoload');
  const knownHostsOnly = useSetting('communityMediaKnownHostsOnly');
  const trustedMediaHosts = useSetting('trustedMediaHosts');
  const self = useCurrentUser().user?.pubkey;
  const follows = new Set<string>(useFollowList().data?.pubkeys);
  const proxied = useMediaProxyList().length > 0;
  const knownHosts = trustedMediaHostSet(useBlossomServers(), trustedMediaHosts);
  return (members: KnownMembers) => {
    const hold: MediaHold = {
      mode,
      media: (pubkey) => isMediaHeldFor(pubkey as Pubkey, { mode, self, follows, ...members }),
      host: (pubkey, url, isDirect) =>
        knownHostsOnly &&
        isUntrustedMediaHost(pubkey as Pubkey, url, { self, proxied: proxied && !isDirect }, knownHosts),
    };
    const showsAvatar = (src: string, pubkey: string | undefined) =>
      !pubkey || !hold.media(pubkey) || !hold.host(pubkey, src);
    return { hold, showsAvatar };
  };
}

/** Provides the rules for messages inside: which of their media only load on request. */
export function CommunityMediaPolicyProvider(props: CommunityMediaPolicyProviderProps) {
  const { children, community } = props;
  const { isStaff } = useCommunityMessageRules(community, false);
  const trusted = useStableSet(props.trusted ?? NOBODY);
  const { now, sightings } = useSightings(community?.idHex);
  const mediaOf = useMemberMedia();
  const { hold, showsAvatar } = mediaOf({ isStaff, now, sightings, trusted });
  return (
    <MediaHoldContext value={hold}>
      <ShowAvatarsContext value={showsAvatar}>{children}</ShowAvatarsContext>
    </MediaHoldContext>
  );
}

/** When people were first seen in this community. Returns the same object until this affects whose media may load. */
function useSightings(communityIdHex: CommunityId | undefined) {
  const latest = useSyncExternalStore(subscribeSightings, () =>
    communityIdHex === undefined ? undefined : getChannelSightings(communityIdHex),
  );
  const now = useTimeUntil((timeMs) => latest && msToNextMaturity(latest, timeMs));
  const [known, setKnown] = useState(latest);
  const sightings = sightingsVerdictChanged(known, latest, now) ? latest : known;
  if (sightings !== known) setKnown(sightings);
  return { now, sightings };
}

function msToNextMaturity(record: SightingsRecord, timeMs: number): number | undefined {
  const next = nextSightingMaturity(record, timeMs);
  return next === undefined ? undefined : next - timeMs + 1;
}

/** Returns the same set while its content is unchanged, because it is recomputed with each message. */
function useStableSet(latest: ReadonlySet<string>): ReadonlySet<string> {
  const [known, setKnown] = useState(latest);
  const isSame = known.size === latest.size && [...latest].every((member) => known.has(member));
  if (!isSame) setKnown(latest);
  return isSame ? known : latest;
}
