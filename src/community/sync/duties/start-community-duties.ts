// Runs the duties of a community automatically. Many devices have the same duties, and each queries relays before
// acting, so that the first one acts and the others find nothing left to do.
import { every } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { onRosterEditionPublished } from '../control/publish-control-edition.ts';
import { runCommunityDuties } from './run-community-duties.ts';
import { SettleJournal } from './settle-journal.ts';
import type { DutySetup } from './types.ts';

const FIRST_MS = 3_000;
/** Random delay, so that devices that receive the same change don't all act at the same time. */
const SPREAD_MS = 12_000;
const INTERVAL_MS = 600_000;

/** Communities whose duties are currently running in this page. */
const running = new Set<CommunityId>();

export function startCommunityDuties(setup: DutySetup): Release {
  const { access, idHex } = setup;
  const journal = new SettleJournal(idHex, access.user.pubkey);
  const controller = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isWanted = false;
  let roster: string | undefined;
  let interruption = new AbortController();

  const run = async () => {
    if (controller.signal.aborted) return;
    if (running.has(idHex)) {
      isWanted = true;
      return;
    }
    running.add(idHex);
    isWanted = false;
    interruption = new AbortController();
    let isOwed = false;
    try {
      isOwed = await runCommunityDuties(setup, journal, controller.signal, interruption.signal);
    } finally {
      running.delete(idHex);
    }
    if (isOwed) void run();
    else if (isWanted) runSoon();
  };
  const runSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void run(), FIRST_MS + Math.random() * SPREAD_MS);
  };
  const noteRoster = async () => {
    const state = await loadFoldedControlState(idHex);
    const signature = state && dutyRosterSignature(state);
    if (signature === roster) return;
    const isKnown = roster !== undefined;
    roster = signature;
    if (isKnown && !controller.signal.aborted) runSoon();
  };

  void noteRoster();
  runSoon();
  const releases = [
    every(INTERVAL_MS, () => void run()),
    subscribeFolded((key) => {
      if (key === foldStateKey(idHex)) void noteRoster();
    }),
    onRosterEditionPublished(idHex, () => {
      interruption.abort();
      void run();
    }),
  ];
  return () => {
    controller.abort();
    clearTimeout(timer);
    for (const release of releases) release();
  };
}

/**
 * Changes with everything that determines who may have which key. Empty without ranked roles, where there are no
 * duties.
 */
const dutyRosterSignature = ({ banned, liveInviteLinks, rankedRoster, roster }: ControlState): string =>
  rankedRoster ? encodeFolded([roster, [...banned].toSorted(), [...liveInviteLinks].toSorted()]) : '';
