import { useEffect, useSyncExternalStore } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import {
  controlPlaneJunkCount,
  hasControlPlaneQuorum,
  isControlPlaneReachedAnywhere,
  isControlPlaneTruncated,
  planeStatusVersion,
  subscribePlaneStatus,
} from '#src/community/sync/control/planes/plane-status.ts';
import { useControlRumors, useControlSnapshot } from '#src/community/sync/control/use-control-state.ts';
import { suspiciousControlActors, type SuspiciousActor } from './suspicious-actors.ts';
import {
  lowerWatchdogMark,
  markIdOf,
  parseWatchdogMark,
  readWatchdogMark,
  type SeenTrouble,
  subscribeWatchdogMarks,
  watchdogMarksReady,
  writeWatchdogMark,
} from './watchdog-marks.ts';

const LOOKBACK_SECS = 604_800;
const UNREADABLE_ALERT_STEP = 10;

interface Findings extends SeenTrouble {
  readonly actors: readonly SuspiciousActor[];
}

const NOTHING: Findings = { actors: [], unreadable: 0, flooded: false, isRead: false };

export interface ControlPlaneWatchdog extends Findings {
  /** Whether there is anything that this account hasn't viewed yet. */
  readonly alert: boolean;
  readonly dismiss: () => void;
}

/** Finds members' attempts to change the community without permission. Only for members who may ban. */
export function useControlPlaneWatchdog(
  community: Community | undefined,
  control: ControlState | undefined,
): ControlPlaneWatchdog {
  const viewer = useCurrentUser().user?.pubkey;
  const { data: rumors } = useControlRumors(community, false);
  const { data: present } = useControlSnapshot(community);
  const readVersion = useSyncExternalStore(subscribePlaneStatus, planeStatusVersion);
  const markId = viewer && community && markIdOf(viewer, community.idHex);
  const stored = useSyncExternalStore(subscribeWatchdogMarks, () => markId && readWatchdogMark(markId));
  useEffect(() => {
    void watchdogMarksReady();
  }, []);
  const mark = parseWatchdogMark(stored);

  const mayBan =
    control !== undefined &&
    viewer !== undefined &&
    hasCommunityPermission(control.roster, viewer, control.ownerHex, PERMISSIONS.BAN);
  const isKnown = rumors !== undefined && (present !== undefined || community?.rootEpoch === 0n);
  const found =
    mayBan && community && isKnown ? findTrouble(community, control, rumors, mark.at, readVersion, present) : NOTHING;
  const { actors, flooded, unreadable } = found;

  useEffect(() => {
    const lowered = lowerWatchdogMark(parseWatchdogMark(stored), found);
    if (markId && lowered) writeWatchdogMark(markId, lowered);
  }, [markId, stored, found]);

  return {
    ...found,
    alert: actors.length > 0 || unreadable - mark.unreadable >= UNREADABLE_ALERT_STEP || (flooded && !mark.flooded),
    dismiss: () => markId && writeWatchdogMark(markId, { at: nowSeconds(), unreadable, flooded }),
  };
}

interface Search {
  readonly control: ControlState;
  readonly since: number;
  readonly readVersion: number;
  readonly present: readonly EventId[] | undefined;
  readonly found: Findings;
}

/** Caches the last result for each list of entries, so that the banner, the member list and the pane show the same. */
const searches = new WeakMap<readonly PlainRumor[], Search>();

export function findTrouble(
  community: Community,
  control: ControlState,
  rumors: readonly PlainRumor[],
  since: number,
  readVersion: number,
  present?: readonly EventId[],
): Findings {
  const known = searches.get(rumors);
  const isSameSearch = known?.control === control && known.since === since && known.present === present;
  if (isSameSearch && known.readVersion === readVersion) return known.found;
  // Relays are read repeatedly. Until most have answered again, keep the last result, so that members don't move around
  // in the list.
  const isReadAgain = isSameSearch && known.found.isRead && !hasControlPlaneQuorum(community);
  const latest = isReadAgain ? known.found : search(community, control, rumors, since, present);
  const found = isSameSearch && isSameFinding(known.found, latest) ? known.found : latest;
  searches.set(rumors, { control, since, present, readVersion, found });
  return found;
}

const isSameFinding = (a: Findings, b: Findings): boolean =>
  a.flooded === b.flooded &&
  a.isRead === b.isRead &&
  a.unreadable === b.unreadable &&
  a.actors.length === b.actors.length &&
  a.actors.every(({ author, lastAt, total }, index) => {
    const other = b.actors[index];
    return author === other?.author && total === other.total && lastAt === other.lastAt;
  });

function search(
  community: Community,
  control: ControlState,
  rumors: readonly PlainRumor[],
  markedAt: number,
  present: readonly EventId[] | undefined,
): Findings {
  if (!isControlPlaneReachedAnywhere(community)) return NOTHING;
  const flooded = isControlPlaneTruncated(community);
  const since = Math.max(markedAt, nowSeconds() - LOOKBACK_SECS);
  const isRead = hasControlPlaneQuorum(community);
  const presentIds = present && new Set<string>(present);
  const candidates = presentIds ? rumors.filter(({ rumorId }) => presentIds.has(rumorId)) : rumors;
  const actors =
    isRead && !flooded
      ? suspiciousControlActors(decodeControlEditions(candidates), control, community.id, {
          since,
          opened: rumors,
          present: presentIds,
          all: () => decodeControlEditions(rumors),
        })
      : [];
  return { actors, flooded, isRead, unreadable: controlPlaneJunkCount(community) };
}

/** The members to highlight in the member list. Banned ones are already marked. */
export const suspiciousMembers = (actors: readonly SuspiciousActor[]): ReadonlyMap<Pubkey, SuspiciousActor> =>
  new Map(actors.filter(({ banned }) => !banned).map((actor) => [actor.author, actor]));
