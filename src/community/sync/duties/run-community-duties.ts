// Runs all duties of a community once.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { readControlPlane, readGuestbookPlane } from '../control/planes/read-planes.ts';
import { communityNow } from '../rekey/community-now.ts';
import { rekeyChannel } from '../rekey/rekey-channel.ts';
import { resealInTurn } from './reseal-in-turn.ts';
import { restoreLostBans } from './restore-lost-bans.ts';
import { runAccessDuty } from './run-access-duty.ts';
import type { SettleJournal } from './settle-journal.ts';
import type { DutyContext, DutySetup, DutyView } from './types.ts';
import { runWriterDuty } from './writers/run-writer-duty.ts';

/**
 * Resolves to `true` if another run is needed because of new changes. `interruption`: aborted when the user makes such a
 * change.
 */
export async function runCommunityDuties(
  setup: DutySetup,
  journal: SettleJournal,
  stop: AbortSignal,
  interruption?: AbortSignal,
): Promise<boolean> {
  const { from, settle } = await journal.begin();
  // Without changes to follow up, the run's requests let all others go first. The user would have to wait for minutes.
  const signal = from || !interruption ? stop : AbortSignal.any([stop, interruption]);
  const run = { settle, ...(from && { settledFrom: from }), signal };
  const isComplete = await openContext(setup, run).then(
    (context) => context !== undefined && runInOrder(context, setup.idHex),
    () => false,
  );
  return (await journal.end(isComplete && !signal.aborted)) && !stop.aborted;
}

/** Resolves to `true` if nothing is left to do. */
async function runInOrder(context: DutyContext, idHex: CommunityId): Promise<boolean> {
  const attempt = async (label: string, duty: (context: DutyContext) => Promise<boolean>): Promise<boolean> => {
    try {
      return await duty(context);
    } catch (error) {
      const reason = reasonOf(error);
      syncLog('access', `${idHex.slice(0, 8)}: ${label} failed: ${reason}`);
      return false;
    }
  };
  await attempt('ban list', restoreLostBans);
  const isAccessDone = await attempt('access duty', runAccessDuty);
  const areWritersDone = await attempt('writer duty', runWriterDuty);
  await attempt('reseal backstop', resealInTurn);
  return isAccessDone && areWritersDone;
}

/** Resolves to `undefined` if there are no duties here or not everything could be read. */
async function openContext(
  { access, idHex, loadGuestbook, onGuestbookWalked }: DutySetup,
  run: Pick<DutyContext, 'settle' | 'settledFrom' | 'signal'>,
): Promise<DutyContext | undefined> {
  let view: DutyView | undefined;
  const refresh = async () => {
    const community = communityNow(access, idHex);
    const control = community && (await foldKnownControl(community));
    view = control && { community, control, guestbook: await loadGuestbook(community, control) };
  };
  const freshen = async (withGuestbook = false): Promise<boolean> => {
    const community = communityNow(access, idHex);
    if (!community) return false;
    let isShort = false;
    const onTruncated = () => {
      isShort = true;
    };
    try {
      // The user only waits for this after changing roles. Without that, always read again, because another device may
      // have just acted.
      const maxAgeMs = run.settledFrom ? undefined : 0;
      const onWalked = () => onGuestbookWalked(community);
      const reading = Promise.all([
        readControlPlane(access.pool, community, { onTruncated, maxAgeMs }),
        withGuestbook && readGuestbookPlane(access.pool, community, { onWalked, maxAgeMs }),
      ]);
      await abortable(reading, run.signal);
    } catch {
      isShort = true;
    }
    await refresh();
    return !isShort;
  };
  if (!access.user.signer.nip44 || (await readDissolvedAt(idHex)) !== undefined) return undefined;
  if (!(await freshen(true)) || !view?.control.rankedRoster) return undefined;
  const me = access.user.pubkey;
  const { ownerHex, roster } = view.control;
  const mayRekey = me === ownerHex || memberHasPermission(roster, me, PERMISSIONS.MANAGE_CHANNELS);
  return {
    ...run,
    access,
    now: () => view,
    freshen,
    refresh,
    ...(mayRekey && {
      rekeyChannel: async (request) => {
        if (view) await rekeyChannel(access, view.community, view.control, request);
      },
    }),
  };
}
