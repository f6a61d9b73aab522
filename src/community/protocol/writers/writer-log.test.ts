import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { WriterLog, WriterSpell } from '../types.ts';
import {
  writerCertDigest,
  writerCertEventId,
  signWriterCertificate,
  verifyWriterCertificate,
} from './writer-certificate.ts';
import { parseWriterLog, serializeWriterLog } from './writer-log-content.ts';
import {
  currentWriter,
  emptyWriterLog,
  isOpenAt,
  isWriterSpanActive,
  wasWriterStopped,
  writerSpans,
} from './writer-log.ts';
import { appendWriterEntry, extendsLogByOne, nextWriterEpoch } from './change-writer-log.ts';
import { isAllowedByWriterLog, writerTags } from './writer-tags.ts';

const secretOf = (n: number) => new Uint8Array(32).fill(n);
const keyOf = (n: number) => bytesToHex(schnorr.getPublicKey(secretOf(n))) as Pubkey;
const [alice, bob, manager, certifier] = [keyOf(1), keyOf(2), keyOf(3), keyOf(4)];
const channel = 'c'.repeat(64) as ChannelId;
const community = new Uint8Array(32).fill(7);

const writer = (epoch: number, more: { certifier?: Pubkey } = {}): WriterSpell => ({
  kind: 'writer',
  epoch,
  pk: keyOf(100 + (epoch % 100)),
  root: 0,
  by: manager,
  ...more,
});
const stop = (member: Pubkey): WriterSpell => ({ kind: 'stop', writer: member });
const open: WriterSpell = { kind: 'open' };

type Step = readonly [atMs: number, spell: WriterSpell, fromMs?: number];
/** The log after these steps. Throws at the first one that is refused. */
function logOf(...steps: readonly Step[]): WriterLog {
  let log = emptyWriterLog(channel);
  for (const [atMs, spell, fromMs] of steps) {
    const longer = appendWriterEntry(log, atMs, spell, fromMs);
    if (!longer) throw new Error(`refused at ${atMs}`);
    log = longer;
  }
  return log;
}

test.each<[string, readonly Step[], Step, boolean]>([
  ['accepts a stop during a writer epoch', [[1, writer(1)]], [2, stop(alice)], true],
  ['accepts a stop as the first entry', [], [2, stop(alice)], true],
  [
    'rejects a stop while the channel is open',
    [
      [1, writer(1)],
      [2, open],
    ],
    [3, stop(alice)],
    false,
  ],
  ['accepts a gap between epochs', [[1, writer(2)]], [2, writer(5)], true],
  ['rejects an epoch below an earlier one', [[1, writer(3)]], [2, writer(2)], false],
  ['rejects a repeated epoch', [[1, writer(3)]], [2, writer(3)], false],
])('appendWriterEntry %s', (_, steps, [atMs, spell], taken) => {
  expect(appendWriterEntry(logOf(...steps), atMs, spell) !== undefined).toBe(taken);
});

const stops = (count: number): Step[] => Array.from({ length: count }, (_, n) => [10 + n, stop(bob)]);

test('the 65th entry removes the oldest one, whose epoch is kept as a retired span', () => {
  const full = logOf([1, writer(1, { certifier })], [2, stop(alice)], [5, writer(2)], ...stops(61));
  const log = appendWriterEntry(full, 100, open);
  expect(log?.entries).toHaveLength(64);
  expect(log?.retired).toEqual([{ epoch: 1, pk: keyOf(101), from: 1, to: 5, certifier }]);
  expect(log && wasWriterStopped(log, 1, alice, 4)).toBe(true);
  expect(log && [isOpenAt(log, 0), isOpenAt(log, 3), isOpenAt(log, 50), isOpenAt(log, 100)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  // No later entry could end the period of the running epoch.
  expect(appendWriterEntry(logOf([1, writer(1)], ...stops(63)), 100, stop(alice))).toBeUndefined();
});

test('an entry is never dated before the previous one, but a stop can apply from an earlier time', () => {
  const log = logOf([50, writer(1)], [20, stop(alice), 30], [60, stop(bob), 70]);
  expect(log.entries.map(({ at, extra }) => [at, extra])).toEqual([
    [50, {}],
    [50, { from: 30 }],
    [60, {}],
  ]);
  expect([wasWriterStopped(log, 1, alice, 29), wasWriterStopped(log, 1, alice, 30)]).toEqual([false, true]);
  expect([wasWriterStopped(log, 1, bob, 59), wasWriterStopped(log, 1, bob, 60)]).toEqual([false, true]);
});

test('a writer epoch ends when the next epoch or an opening begins', () => {
  const log = logOf([10, writer(1)], [20, writer(2)], [30, open], [40, writer(3)]);
  expect(writerSpans(log).map(({ epoch, from, to }) => [epoch, from, to])).toEqual([
    [1, 10, 20],
    [2, 20, 30],
    [3, 40, undefined],
  ]);
  expect(currentWriter(log)).toEqual({ epoch: 3, pk: keyOf(103) });
  expect(currentWriter(logOf([10, writer(1)], [20, open]))).toBeUndefined();
  expect([isWriterSpanActive(log, 1, 5), isWriterSpanActive(log, 1, 20), isWriterSpanActive(log, 3, 99)]).toEqual([
    true,
    false,
    true,
  ]);
  expect([nextWriterEpoch(emptyWriterLog(channel)), nextWriterEpoch(log)]).toEqual([1, 4]);
  expect(nextWriterEpoch(logOf([1, writer(Number.MAX_SAFE_INTEGER)]))).toBeUndefined();
});

const written = JSON.stringify({
  note: { z: 1, a: 1.5 },
  ledger: [
    { epoch: 1, writer: keyOf(101), root: 0, by: manager, at: 10, certifier, x: [] },
    { stop: alice.toUpperCase(), at: 20, from: 15 },
    { at: 30, open: true },
    { at: 40, certifier: 'kept' },
  ],
  channel: channel.toUpperCase(),
});

test('serializeWriterLog sorts keys and keeps unknown fields, also of a cloned log', () => {
  const log = structuredClone(parseWriterLog(written));
  const text = log && serializeWriterLog(log);
  expect(text).toBe(
    `{"channel":"${channel}","ledger":[` +
      `{"at":10,"by":"${manager}","certifier":"${certifier}","epoch":1,"root":0,"writer":"${keyOf(101)}","x":[]},` +
      `{"at":20,"from":15,"stop":"${alice}"},{"at":30,"open":true},{"at":40,"certifier":"kept"}],"note":{"a":1.5,"z":1}}`,
  );
  const full = appendWriterEntry(logOf([1, writer(1, { certifier })], [2, writer(2)], ...stops(62)), 99, writer(3));
  expect(full && parseWriterLog(serializeWriterLog(full))).toEqual(full);
});

test.each([
  ['a time that is not an integer', '"at":30', '"at":30.0'],
  ['entries out of order', '"at":30', '"at":3'],
  ['an entry that is an opening and a stop', '"open":true', `"open":true,"stop":"${alice}"`],
  ['an opening set to false', '"open":true', '"open":false'],
  ['an incomplete writer entry', '"root":0,', ''],
  ['epoch 0', '"epoch":1', '"epoch":0'],
  ['a key off the curve', keyOf(101), 'f'.repeat(64)],
  ['a certifier off the curve', certifier, 'f'.repeat(64)],
  ['a stop with an invalid key', alice.toUpperCase(), 'alice'],
  ['an invalid channel id', `"${channel.toUpperCase()}"`, '"c"'],
  ['a retired span without an end', '"note"', `"retired":[[1,"${alice}",1]],"note"`],
  ['a retired span that ends before it begins', '"note"', `"retired":[[1,"${alice}",2,1]],"note"`],
  ['a lone surrogate', '"note"', '"\\ud800"'],
])('parseWriterLog rejects %s', (_, from, to) => {
  expect(written).toContain(from);
  expect(parseWriterLog(written.replace(from, to))).toBeUndefined();
});

test('extendsLogByOne returns false if earlier entries differ or several were added', () => {
  const log = logOf([1, writer(1)], [2, stop(alice)]);
  const longer = logOf([1, writer(1)], [2, stop(alice)], [3, open]);
  expect(extendsLogByOne(longer, log)).toBe(true);
  expect(extendsLogByOne(longer, logOf([1, writer(1)], [2, stop(bob)]))).toBe(false);
  expect(extendsLogByOne(longer, logOf([1, writer(1)]))).toBe(false);
  expect(extendsLogByOne(log, longer)).toBe(false);
});

const certificateOf = (member: Pubkey, epoch = 1, channelId = channel, secret = secretOf(4)) =>
  signWriterCertificate(secret, writerCertDigest(community, channelId, epoch, member));

test.each([
  ['accepts the certificate of the member', certificateOf(alice), true],
  ['accepts a certificate in capitals', certificateOf(alice).toUpperCase(), true],
  ['rejects a certificate of another member', certificateOf(bob), false],
  ['rejects a certificate of another epoch', certificateOf(alice, 2), false],
  ['rejects a certificate of another channel', certificateOf(alice, 1, 'd'.repeat(64) as ChannelId), false],
  ['rejects a certificate by another certifier', certificateOf(alice, 1, channel, secretOf(5)), false],
  [
    'rejects a certificate with one changed digit',
    certificateOf(alice).replace(/.$/, (last) => (last === '0' ? '1' : '0')),
    false,
  ],
  ['rejects a certificate that is too short', certificateOf(alice).slice(2), false],
  ['rejects text that is not a certificate', 'x', false],
])('verifyWriterCertificate %s', (_, certificate, valid) => {
  expect(verifyWriterCertificate(certifier, writerCertDigest(community, channel, 1, alice), certificate)).toBe(valid);
});

test('writerCertEventId returns the reference hash', () => {
  const id = writerCertEventId(certifier, writerCertDigest(community, channel, 1, alice));
  expect(bytesToHex(id)).toBe('4903761ec1b99f734e01114c358de90d14a7c8abd20c595f222913fc9c527759');
});

const log = logOf([10, writer(1, { certifier })], [20, writer(2)], [25, stop(bob)], [30, open], [40, writer(3)]);

test.each([
  ['allows a message without an epoch while the channel is open', 35, alice, [], true],
  ['rejects a message without an epoch while the channel is restricted', 45, alice, [], false],
  ['rejects a message in an epoch that has ended', 30, alice, writerTags(2), false],
  ['allows a message shortly before its epoch begins', 19, alice, writerTags(2), true],
  ['rejects a message after its author was stopped', 26, bob, writerTags(2), false],
  ['allows a message before its author was stopped', 24, bob, writerTags(2), true],
  ['allows a message with the author’s certificate', 15, alice, writerTags(1, certificateOf(alice)), true],
  ['rejects a message with another member’s certificate', 15, alice, writerTags(1, certificateOf(bob)), false],
  ['rejects a message without the required certificate', 15, alice, writerTags(1), false],
  ['rejects a message in an unknown epoch', 15, alice, writerTags(9), false],
  ['rejects a message with an invalid epoch', 35, alice, [['wepoch', 'x']], false],
])('isAllowedByWriterLog %s', (_, ms, author, tags, allowed) => {
  expect(isAllowedByWriterLog(log, community, { author, ms, tags })).toBe(allowed);
});
