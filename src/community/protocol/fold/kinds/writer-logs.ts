import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { ownEntityOf, readWriterLog } from '../../editions/edition-contents.ts';
import { floorFor, isAtFloor } from '../../editions/edition-floor.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState, Hex64, WriterLog } from '../../types.ts';
import { MAX_AHEAD_MS } from '../../writers/writer-log.ts';
import { extendsLogByOne, isLedgerNotAhead, isRecentLedgerEntry } from '../../writers/change-writer-log.ts';
import { parseWriterLog } from '../../writers/writer-log-content.ts';
import { editionCandidates, pickEntityHead } from '../edition-candidates.ts';
import type { FoldPass } from '../fold-pass.ts';

interface KnownLog {
  readonly log: WriterLog;
  readonly text: string;
}

/** Determines who could write at which time in channels with restricted writing. */
export function foldWriterLogs(pass: FoldPass): Partial<ControlState> {
  if (!pass.state.rankedRoster) return {};
  const writers = new Map<ChannelId, WriterLog>();
  const ledgerContents = new Map<Hex64, string>();
  const editions = editionsOf(pass.working, EDITION.writerLog);
  for (const entity of new Set([...editions.keys(), ...Object.keys(pass.source.hints.writers ?? {})])) {
    const links = editions.get(entity) ?? [];
    const remembered = rememberedLog(pass, entity, links);
    const admit = logTest(pass, entity, links, remembered?.log);
    const query = pass.queryFor(EDITION.writerLog, entity, links, { mode: 'filter', admit });
    const head = pickEntityHead(editionCandidates(links, { ...query, isCarriedOver: false }), pass, admit, () => 0);
    const log = head && readWriterLog(head.edition);
    const known = log ? { log, text: head.edition.content } : remembered;
    if (!known) continue;
    writers.set(known.log.channel, known.log);
    ledgerContents.set(entity, known.text);
  }
  return { writers, ledgerContents };
}

/** The log from an earlier fold, if its edition is missing now. */
function rememberedLog({ source }: FoldPass, entity: Hex64, links: readonly EditionLink[]): KnownLog | undefined {
  const floor = floorFor(source.floors, entity, EDITION.writerLog);
  const text = source.hints.writers?.[entity];
  if (!floor || text === undefined || links.some((link) => isAtFloor(link, floor))) return undefined;
  const log = parseWriterLog(text);
  return log && source.ids.writers(log.channel) === entity ? { log, text } : undefined;
}

/**
 * Each version must extend the previous one by exactly one entry, written by an authorised member at about the time
 * that it states. So a log can only be continued, never rewritten.
 */
function logTest(
  pass: FoldPass,
  entity: Hex64,
  links: readonly EditionLink[],
  remembered: WriterLog | undefined,
): (link: EditionLink) => boolean {
  const { floors, ids, nowMs } = pass.source;
  const mayWrite = pass.writtenWith(PERMISSIONS.MANAGE_CHANNELS);
  const isInOrder = (link: EditionLink): boolean => {
    const log = readWriterLog(link.edition);
    return log !== undefined && isRecentLedgerEntry(log, link.edition.createdAt, link.author) && mayWrite(link);
  };
  // An author can re-sign an edition with another date. Valid copies take precedence, so that editions built on them
  // stay valid.
  const goodLast = [...links.filter((link) => !isInOrder(link)), ...links.filter(isInOrder)];
  const byHash = new Map(goodLast.map((link) => [link.hash, link]));
  const floor = floorFor(floors, entity, EDITION.writerLog);
  const verdicts = new Map<EditionLink, boolean>();

  const judge = (link: EditionLink): boolean => {
    const { edition, prev, version } = link;
    const log = readWriterLog(edition);
    const last = log?.entries.at(-1);
    if (!log || !last || ownEntityOf(link, ids) !== entity || !isInOrder(link)) return false;
    if (!isLedgerNotAhead(log, nowMs)) {
      pass.validUntilMs = Math.min(pass.validUntilMs, last.at - MAX_AHEAD_MS);
      return false;
    }
    if (prev === undefined) return version === 1n && log.entries.length === 1 && log.retired.length === 0;
    const previous = byHash.get(prev);
    // An edition whose author has lost the right to write can still be built on: its successors were written when it
    // counted.
    if (previous && mayWrite(previous)) {
      const previousLog = readWriterLog(previous.edition);
      return verdicts.get(previous) === true && previousLog !== undefined && extendsLogByOne(log, previousLog);
    }
    const followsFloor = floor !== undefined && bytesToHex(floor.hash) === prev;
    return !remembered || !followsFloor || extendsLogByOne(log, remembered);
  };

  return (link) => {
    // Starts with the oldest unjudged ancestor. A loop, because long chains would overflow the stack.
    const unjudged: EditionLink[] = [];
    for (let next: EditionLink | undefined = link; next && !verdicts.has(next); next = byHash.get(next.prev ?? '')) {
      verdicts.set(next, false);
      unjudged.push(next);
    }
    for (const next of unjudged.reverse()) verdicts.set(next, judge(next));
    return verdicts.get(link) === true;
  };
}
