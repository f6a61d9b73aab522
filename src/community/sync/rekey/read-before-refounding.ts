// The founder of a root decides what is carried over, so everything has to be loaded first.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { guestbookPlaneStatus, quorumOf } from '../control/planes/plane-status.ts';
import { readGuestbookPlane } from '../control/planes/read-planes.ts';
import { readWholeControlPlane, SILENT_MS } from '../control/planes/read-whole-control-plane.ts';
import { isLastKnownRoot } from '../wire/check-keys.ts';
import { REKEY_TEXTS } from './rekey-texts.ts';
import type { RefoundAccess } from './types.ts';

const TEXTS = messageDescriptorMap({
  refetchFailed: {
    id: 'useRekey.refetchFailed',
    defaultMessage: "Couldn't load the community's settings. Check your connection and try again.",
  },
  tooFewRelays: {
    id: 'useRekey.tooFewRelays',
    defaultMessage:
      "Only {reached} of this community's {total} relays responded. The keys stay as they are, so nothing is lost. Try again, or remove relays that are no longer running.",
  },
  flooded: {
    id: 'useRekey.flooded',
    defaultMessage:
      "This community's history is being flooded and couldn't be read in full. The keys stay as they are, so nothing is lost.",
  },
  memberListUnreachable: {
    id: 'useRekey.memberListUnreachable',
    defaultMessage:
      "Couldn't read the community's member list from its relays. The keys stay as they are, so no member is left out. Check your connection and try again.",
  },
});
const GUESTBOOK_READS = 3;

export interface WholeState {
  readonly state: ControlState;
  readonly editions: readonly ControlEdition[];
}

/** The latest state from the relays. Rejects with a message for the user if it may be incomplete. */
export async function readWholeState(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<WholeState> {
  const { isTruncated, reached } = await readWholeControlPlane(pool, community, { silentMs: SILENT_MS }).catch(() => {
    throw new Error(translate(TEXTS.refetchFailed));
  });
  const { length: total } = community.relays;
  if (reached < quorumOf(total)) throw new Error(translate(TEXTS.tooFewRelays, { reached, total }));
  if (isTruncated) {
    throw new Error(translate(isLastKnownRoot(community) ? TEXTS.flooded : REKEY_TEXTS.rotatedMeanwhile));
  }
  return foldStoredState(community);
}

/** Like `readWholeState`, but only from stored data. */
export async function foldStoredState(community: Community): Promise<WholeState> {
  const state = await foldKnownControl(community);
  if (!state || state.incomplete.size > 0) throw new Error(translate(REKEY_TEXTS.stateUnreachable));
  return { state, editions: await loadControlEditions(community.idHex) };
}

/** The members of the community, after querying its relays until none has more. */
export async function readMembers(
  { loadMembers, pool }: RefoundAccess,
  community: Community,
  state: ControlState,
): Promise<ReadonlySet<Pubkey>> {
  for (let read = 0; read < GUESTBOOK_READS; read++) {
    await readGuestbookPlane(pool, community).catch(() => []);
    const { answered, unread } = guestbookPlaneStatus(community);
    if (answered === 0 || unread === 0) break;
  }
  if (guestbookPlaneStatus(community).answered === 0) throw new Error(translate(TEXTS.memberListUnreachable));
  return loadMembers(community, state);
}
