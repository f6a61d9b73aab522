// Corrects a writer log that no longer matches the channel's permissions. All managers' devices detect this at the same
// time, so each waits for its turn and checks again.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { hasActiveWriter } from '#src/community/protocol/writers/writer-log.ts';
import { joinedMembers } from '../access-candidates.ts';
import { waitForTurn } from '../backstop-delay.ts';
import type { DutyContext, DutyView } from '../types.ts';
import { mintWriterEpoch } from './mint-writer-epoch.ts';
import type { BackstopAct } from './plan-writer-duty.ts';
import { appendWriterSpell, canStop, logText, stopOutdatedWriters } from './write-writer-log.ts';
import { writerStanding } from './writer-standing.ts';

/** `moved`: another device was faster. `short`: not enough could be read. `stood-down`: there is no reason any more. */
export type BackstopOutcome = 'acted' | 'moved' | 'short' | 'stood-down' | 'failed';

export async function performBackstop(
  context: DutyContext,
  channelId: ChannelId,
  planned: ControlState,
  act: BackstopAct,
): Promise<BackstopOutcome> {
  const { access, freshen, now, settle, signal } = context;
  if (!settle) await waitForTurn(planned, access.user.pubkey, signal);
  if (signal.aborted) return 'moved';
  const needsMembers = act.kind !== 'mint' || act.cut.length > 0;
  if (!(await freshen(needsMembers))) return signal.aborted ? 'moved' : 'short';
  const view = now();
  const log = view?.control.writers?.get(channelId);
  if (!view || logText(log) !== logText(planned.writers?.get(channelId))) return 'moved';
  if (view.control.incomplete.size > 0) return 'short';

  const { isRestricted } = standingIn(view, channelId);
  if (isRestricted !== standingIn({ ...view, control: planned }, channelId).isRestricted) return 'stood-down';
  const current = stillWanted(act, view, channelId);
  if (!current) return 'stood-down';
  const isActive = log !== undefined && hasActiveWriter(log);
  try {
    const isDone = await carryOut(context, channelId, current, isRestricted, isActive);
    return isDone ? 'acted' : 'moved';
  } catch (error) {
    syncLog('writers', `#${channelId.slice(0, 8)}: ${reasonOf(error)}`);
    return 'failed';
  }
}

const standingIn = ({ control, guestbook }: DutyView, channelId: ChannelId) =>
  writerStanding(control, channelId, joinedMembers(guestbook.members));

/** The action without members whose rights have changed since; `undefined` if none is left. */
function stillWanted(act: BackstopAct, view: DutyView, channelId: ChannelId): BackstopAct | undefined {
  const { isBarred } = standingIn(view, channelId);
  if (act.kind === 'stop') return isBarred(act.writer) ? act : undefined;
  if (act.kind === 'restart') return isBarred(act.writer) ? undefined : act;
  if (act.cut.length === 0) return act;
  const cut = act.cut.filter(isBarred);
  const [first] = cut;
  if (!first) return undefined;
  return cut.length === 1 ? { kind: 'stop', writer: first } : { kind: 'mint', cut };
}

async function carryOut(
  context: DutyContext,
  channelId: ChannelId,
  act: BackstopAct,
  isRestricted: boolean,
  isActive: boolean,
): Promise<boolean> {
  if (!isRestricted) {
    return isActive && (await stopOutdatedWriters(context, channelId))
      ? appendWriterSpell(context, channelId, { kind: 'open' })
      : false;
  }
  if (!isActive || act.kind === 'restart') return mintWriterEpoch(context, channelId, []);
  if (act.kind === 'mint') return mintWriterEpoch(context, channelId, act.cut);
  const log = context.now()?.control.writers?.get(channelId);
  return log && canStop(log, act.writer, nowMs())
    ? appendWriterSpell(context, channelId, act)
    : mintWriterEpoch(context, channelId, [act.writer]);
}
