import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { NsecSigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChatScope } from '../../room/chat-scope.ts';
import { messageReportTarget, reportDestinationFor, reportTagsFor, reportTargetOf } from './report.ts';
import { openTavrineReport, wrapReport } from './seal-report.ts';

const keyOf = (digits: string) => digits.repeat(32) as Pubkey;
const message = { id: keyOf('0a'), pubkey: keyOf('0b') };
const channel = { idHex: keyOf('0d') };
const community = { idHex: keyOf('0c') as string as CommunityId, controlPk: keyOf('0e'), relays: [] };

test.each([
  [
    'an encrypted community',
    { kind: 'tavrine', community, channel },
    [
      ['e', message.id, 'spam'],
      ['p', message.pubkey],
    ],
  ],
  // Nobody could read the message, and its id would say who has written to whom.
  ['a private conversation', { kind: 'dm', conversation: message.pubkey }, [['p', message.pubkey, 'spam']]],
  [
    'a community whose moderators have no key',
    { kind: 'tavrine', community: { ...community, controlPk: undefined }, channel },
    undefined,
  ],
] as [string, ChatScope, string[][] | undefined][])('what a report names in %s', (_, scope, tags) => {
  const destination = reportDestinationFor(scope);
  const named = destination && reportTagsFor(messageReportTarget(message, true, destination), 'spam');
  expect(named).toEqual(tags);
  expect(reportTargetOf({ tags: named ?? [] }).reason).toBe(tags && 'spam');
});

test('only the holders of the control key read a report, and only under the name of who has written it', async () => {
  const controlKey = generateSecretKey();
  const controlPk = getPublicKey(controlKey) as Pubkey;
  const reporterKey = generateSecretKey();
  const reporter = { pubkey: getPublicKey(reporterKey) as Pubkey, signer: new NsecSigner(reporterKey) };
  const report = { target: { pubkey: message.pubkey }, reason: 'spam', comment: 'Look' } as const;
  const wrap = await wrapReport(report, controlPk, reporter);
  expect(openTavrineReport(wrap, controlKey)).toMatchObject({
    wrapId: wrap.id,
    reporter: reporter.pubkey,
    rumor: { content: 'Look', tags: [['p', message.pubkey, 'spam']] },
  });
  expect(JSON.stringify(wrap)).not.toContain(reporter.pubkey);
  expect(wrap.created_at).toBeLessThanOrEqual(nowSeconds());
  expect(openTavrineReport(wrap, reporterKey)).toBeUndefined();
  const forged = await wrapReport(report, controlPk, { ...reporter, pubkey: message.pubkey });
  expect(openTavrineReport(forged, controlKey)).toBeUndefined();
});
