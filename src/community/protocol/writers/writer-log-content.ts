// Parses and serialises the content of a writer log's control edition.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseLenientJson } from '../json/strict-json.ts';
import { parseHexId } from '../roster/content-values.ts';
import type { WriterLog, WriterLogEntry, WriterSpell } from '../types.ts';
import { canonicalJson } from './canonical-json.ts';
import { isLogInteger } from './writer-log.ts';
import { isValidWriterLog, MAX_LEDGER_ENTRIES, MAX_RETIRED_SPANS } from './change-writer-log.ts';
import { isXOnlyKey } from './x-only-key.ts';

/**
 * `undefined` if any part is invalid. `xOnlyCache` caches which keys are on the curve; callers that parse many logs
 * should pass the same map.
 */
export function parseWriterLog(json: string, xOnlyCache: Map<string, boolean> = new Map()): WriterLog | undefined {
  const content = parseLenientJson(json);
  if (!isRecord(content)) return undefined;
  const { channel, ledger, retired = [], ...extra } = content;
  const channelId = parseHexId(channel);
  if (!channelId || !Array.isArray(ledger) || !Array.isArray(retired)) return undefined;
  if (ledger.length > MAX_LEDGER_ENTRIES || retired.length > MAX_RETIRED_SPANS) return undefined;

  const parseKey: KeyParser = (value) => {
    const key = parseHexId(value);
    if (!key) return undefined;
    const valid = xOnlyCache.get(key) ?? isXOnlyKey(key);
    xOnlyCache.set(key, valid);
    return valid ? (key as Pubkey) : undefined;
  };
  const entries = ledger.map((entry) => parseEntry(entry, parseKey));
  const spans = retired.map((span) => parseRetired(span, parseKey));
  if (!entries.every((entry) => entry !== undefined) || !spans.every((span) => span !== undefined)) return undefined;
  const log: WriterLog = { channel: channelId as ChannelId, entries, retired: spans, extra };
  return isValidWriterLog(log) ? log : undefined;
}

type KeyParser = (value: unknown) => Pubkey | undefined;

const isWriterEpoch = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 1;

function parseRetired(value: unknown, parseKey: KeyParser): WriterLog['retired'][number] | undefined {
  if (!Array.isArray(value) || value.length < 4 || value.length > 5) return undefined;
  const [epoch, key, from, to, certifierKey] = value as unknown[];
  const pk = parseKey(key);
  const certifier = parseKey(certifierKey);
  if (!isWriterEpoch(epoch) || !pk || !isLogInteger(from) || !isLogInteger(to)) return undefined;
  return value.length === 5 && !certifier ? undefined : { epoch, pk, from, to, certifier };
}

const SPELL_MEMBERS = ['open', 'stop', 'epoch', 'writer', 'root', 'by'];

function parseEntry(value: unknown, parseKey: KeyParser): WriterLogEntry | undefined {
  if (!isRecord(value)) return undefined;
  const { at, ...members } = value;
  if (!isLogInteger(at)) return undefined;
  // The set of these fields determines the type of the entry. Any other combination is an error.
  switch (SPELL_MEMBERS.filter((name) => Object.hasOwn(members, name)).join(' ')) {
    case '':
      return { at, spell: { kind: 'other' }, extra: members };
    case 'open': {
      const { open, ...extra } = members;
      return open === true ? { at, spell: { kind: 'open' }, extra } : undefined;
    }
    case 'stop': {
      const { stop, ...extra } = members;
      const writer = parseKey(stop);
      return writer && { at, spell: { kind: 'stop', writer }, extra };
    }
    case 'epoch writer root by': {
      const { epoch, writer, root, by: namer, certifier: certifierKey, ...extra } = members;
      const pk = parseKey(writer);
      const by = parseHexId(namer) as Pubkey | undefined;
      const certifier = parseKey(certifierKey);
      if (!isWriterEpoch(epoch) || !pk || !isLogInteger(root) || !by) return undefined;
      if (certifierKey !== undefined && !certifier) return undefined;
      return { at, spell: { kind: 'writer', epoch, pk, root, by, certifier }, extra };
    }
    default:
      return undefined;
  }
}

/** Serialises a log canonically: the same log always gives the same bytes. */
export function serializeWriterLog({ channel, entries, retired, extra }: WriterLog): string {
  return canonicalJson({
    ...extra,
    channel,
    ledger: entries.map((entry) => ({ ...entry.extra, at: entry.at, ...spellMembers(entry.spell) })),
    retired:
      retired.length > 0
        ? retired.map(({ epoch, pk, from, to, certifier }) => [epoch, pk, from, to, ...(certifier ? [certifier] : [])])
        : undefined,
  });
}

function spellMembers(spell: WriterSpell): Readonly<Record<string, unknown>> {
  switch (spell.kind) {
    case 'writer':
      return { epoch: spell.epoch, writer: spell.pk, root: spell.root, by: spell.by, certifier: spell.certifier };
    case 'open':
      return { open: true };
    case 'stop':
      return { stop: spell.writer };
    case 'other':
      return {};
  }
}
