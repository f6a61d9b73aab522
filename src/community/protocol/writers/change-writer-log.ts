// The rules for extending a writer log, used both for writing and for validating.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { WriterLog, WriterLogEntry, WriterSpell } from '../types.ts';
import { canonicalJson } from './canonical-json.ts';
import { isBoundary, isWriterEntry, MAX_AHEAD_MS, spanOf, writerSpans } from './writer-log.ts';

export const MAX_LEDGER_ENTRIES = 64;
export const MAX_RETIRED_SPANS = 64;
const RECENT_MS = 600_000;

/** `undefined` when no safe integer is left. */
export function nextWriterEpoch(log: WriterLog): number | undefined {
  const next = Math.max(0, ...writerSpans(log).map(({ epoch }) => epoch)) + 1;
  return Number.isSafeInteger(next) ? next : undefined;
}

/** Whether the newest entry was written at about the edition's date and by the author that it names. */
export function isRecentLedgerEntry(log: WriterLog, secs: number, by: Pubkey): boolean {
  const last = log.entries.at(-1);
  if (!last || Math.abs(last.at - secs * 1000) > RECENT_MS) return false;
  return !isWriterEntry(last) || last.spell.by === by;
}

export function isLedgerNotAhead(log: WriterLog, nowMs: number): boolean {
  const last = log.entries.at(-1);
  return last !== undefined && last.at <= nowMs + MAX_AHEAD_MS;
}

export function isValidWriterLog(log: WriterLog): boolean {
  const { entries, retired } = log;
  const epochs = writerSpans(log).map(({ epoch }) => epoch);
  return (
    entries.every((entry, index) => entry.at >= (entries[index - 1]?.at ?? 0)) &&
    entries.every((entry, index) => entry.spell.kind !== 'stop' || !isOpenBefore(entries, index)) &&
    retired.every(({ from, to }) => from <= to) &&
    epochs.every((epoch, index) => epoch > (epochs[index - 1] ?? 0))
  );
}

const isOpenBefore = (entries: readonly WriterLogEntry[], index: number): boolean =>
  entries.slice(0, index).findLast(isBoundary)?.spell.kind === 'open';

/** Appends an entry to the log. `undefined` if the entry is invalid or there is no room for it. */
function appendLogEntry(log: WriterLog, entry: WriterLogEntry): WriterLog | undefined {
  let entries = [...log.entries, entry];
  let { retired } = log;
  const [oldest] = entries;
  if (oldest && entries.length > MAX_LEDGER_ENTRIES) {
    entries = entries.slice(1);
    if (isWriterEntry(oldest)) {
      const end = entries.find(isBoundary)?.at;
      // The epoch is still running, so its entry can't be removed.
      if (end === undefined) return undefined;
      retired = [...retired, spanOf(oldest, end)].slice(-MAX_RETIRED_SPANS);
    }
  }
  const longer = { ...log, entries, retired };
  return entries.length <= MAX_LEDGER_ENTRIES && isValidWriterLog(longer) ? longer : undefined;
}

/** `fromMs` lets a stop take effect earlier. An entry is never dated before the previous one. */
export function appendWriterEntry(
  log: WriterLog,
  atMs: number,
  spell: WriterSpell,
  fromMs?: number,
): WriterLog | undefined {
  const at = Math.max(atMs, log.entries.at(-1)?.at ?? 0);
  const reachesBack = spell.kind === 'stop' && fromMs !== undefined && fromMs < at;
  return appendLogEntry(log, { at, spell, extra: reachesBack ? { from: fromMs } : {} });
}

/** Whether the new log is the previous one plus exactly its own last entry. */
export function extendsLogByOne(newLog: WriterLog, previousLog: WriterLog): boolean {
  const last = newLog.entries.at(-1);
  const extended = last && appendLogEntry(previousLog, last);
  return extended !== undefined && comparable(extended) === comparable(newLog);
}

const comparable = ({ channel, entries, retired }: WriterLog): string =>
  canonicalJson({ channel, entries: entries.map(({ at, spell, extra }) => [at, spell, extra]), retired });
