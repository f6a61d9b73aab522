import type { CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { planeScopeName } from '#src/core/names/kv-prefixes.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { currentAppDataStreamKeys, heldAppDataStreamKeys } from '#src/community/protocol/app-data/app-data-streams.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community, HeldRoot, OpenedRumorRow, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';

/** Describes one read: the control entries, the guestbook or the shared data of a community, on one relay. */
export interface PlaneScope extends PlaneCallbacks {
  /** Identifies the read. Reads with the same scope are combined. */
  readonly scope: string;
  readonly communityIdHex: CommunityId;
  readonly owner: Pubkey;
  readonly plane: 'control' | 'guestbook' | 'appData';
  /** Whether the community has changed its root at least once. */
  readonly refounded: boolean;
  readonly groups: readonly StreamKey[];
  /** Reads control entries back to the first one, however many there are. */
  readonly exhaustive?: boolean;
  /** Whether the rest isn't needed anymore. Checked before each further page. */
  readonly isOver?: () => boolean;
  /** Resolves when it is known whether these keys have been replaced. Answers are only processed if they haven't. */
  readonly areKeysCurrent?: () => Promise<boolean>;
  /** Selects the rows to store. Without it, all are stored. */
  readonly keep?: (rows: readonly OpenedRumorRow[]) => readonly OpenedRumorRow[];
}

export interface PlaneCallbacks {
  /** Set if no screen is waiting: how old an earlier read may be to make this one unnecessary. */
  readonly maxAgeMs?: number | undefined;
  /** Receives the rows that are new to this device, if there are any. */
  readonly onFresh?: (rumors: readonly PlainRumor[]) => void;
  /** Called when the relay has answered, or for a guestbook, when it was read to the end. */
  readonly onReached?: () => void;
  /** Called if there is more than was read. */
  readonly onTruncated?: () => void;
}

type OnFresh = PlaneCallbacks['onFresh'];

export const controlPlaneScope = (community: Community, relay: RelayUrl, onFresh?: OnFresh): PlaneScope =>
  planeScope('control', community, relay, [currentControlStreamKey(community)], onFresh);

export const guestbookPlaneScope = (community: Community, relay: RelayUrl, onFresh?: OnFresh): PlaneScope =>
  planeScope('guestbook', community, relay, [currentGuestbookStreamKey(community)], onFresh);

/** Reads the guestbook of a former root. */
export const formerGuestbookScope = (community: Community, { epoch, key }: HeldRoot, relay: RelayUrl): PlaneScope => ({
  ...guestbookPlaneScope({ ...community, root: key, rootEpoch: epoch }, relay),
  maxAgeMs: 0,
});

/**
 * Entries under former keys have a scope of their own, after the others. People who were locked out can write any number
 * of them.
 */
export function appDataPlaneScopes(community: Community, relay: RelayUrl): PlaneScope[] {
  const present = currentAppDataStreamKeys(community);
  const former = heldAppDataStreamKeys(community).filter(({ pk }) => present.every((key) => key.pk !== pk));
  const scope = planeScope('appData', community, relay, present, undefined);
  const formerName = planeScopeName('formerAppData', community.idHex, rootNameOf(community), relay);
  return [scope, ...(former.length > 0 ? [{ ...scope, scope: formerName, groups: former }] : [])];
}

export type ReadCommunity = Pick<Community, 'idHex' | 'relays' | 'root' | 'rootEpoch'>;

export const controlScopeNames = (community: ReadCommunity) => scopeNames('control', community);
export const guestbookScopeNames = (community: ReadCommunity) => scopeNames('guestbook', community);

function scopeNames(plane: PlaneScope['plane'], community: ReadCommunity): string[] {
  const rootName = rootNameOf(community);
  return community.relays.map((relay) => planeScopeName(plane, community.idHex, rootName, relay));
}

const planeScope = (
  plane: PlaneScope['plane'],
  community: Community,
  relay: RelayUrl,
  groups: readonly StreamKey[],
  onFresh: OnFresh,
): PlaneScope => ({
  scope: planeScopeName(plane, community.idHex, rootNameOf(community), relay),
  communityIdHex: community.idHex,
  owner: community.owner,
  plane,
  refounded: community.rootEpoch > 0n,
  groups,
  ...(onFresh && { onFresh }),
});
