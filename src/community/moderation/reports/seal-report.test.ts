import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { NsecSigner } from '#src/accounts/signers/secret-key-signer.ts';
import { openTavrineReport, wrapReport } from './seal-report.ts';

const reported = '0b'.repeat(32) as Pubkey;

test('a report can be read only with the control key, and not under a forged name', async () => {
  const controlKey = generateSecretKey();
  const controlPk = getPublicKey(controlKey) as Pubkey;
  const reporterKey = generateSecretKey();
  const reporter = { pubkey: getPublicKey(reporterKey) as Pubkey, signer: new NsecSigner(reporterKey) };
  const report = { target: { pubkey: reported }, reason: 'spam', comment: 'Look' } as const;
  const wrap = await wrapReport(report, controlPk, reporter);
  expect(openTavrineReport(wrap, controlKey)).toMatchObject({
    wrapId: wrap.id,
    reporter: reporter.pubkey,
    rumor: { content: 'Look', tags: [['p', reported, 'spam']] },
  });
  expect(JSON.stringify(wrap)).not.toContain(reporter.pubkey);
  expect(wrap.created_at).toBeLessThanOrEqual(nowSeconds());
  expect(openTavrineReport(wrap, reporterKey)).toBeUndefined();
  const forged = await wrapReport(report, controlPk, { ...reporter, pubkey: reported });
  expect(openTavrineReport(forged, controlKey)).toBeUndefined();
});
