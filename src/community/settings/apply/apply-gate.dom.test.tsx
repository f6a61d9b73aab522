import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { applyFormNaddr, buildApplyFormEvent, deriveApplyFormKey } from '#src/community/admin/apply/apply-form.ts';
import {
  applicationIdOf,
  buildApplyRumor,
  decisionRecordId,
  giftWrapApplyPayload,
} from '#src/community/admin/apply/apply-records.ts';
import { putUpSignpost } from '#src/community/admin/apply/form-signpost.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import { readSentApplications } from '#src/community/admin/apply/sent-applications.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';

const settings = vi.hoisted(() => {
  const env = { OSTREL_APPLY: '' };
  Object.assign(globalThis, { ENV: env });
  return env;
});

test('an applicant does not wait for a silent relay, and stays rejected after withdrawing', async () => {
  const applicant = newMember();
  const { community, pool, relays, urls, user: owner } = await openSignedInDevice({ member: applicant });
  const [relay, otherRelay] = relays;
  const key = deriveApplyFormKey(community.controlRoot!);
  const formerKey = deriveApplyFormKey(community.root);
  const question = { id: 'why', type: 'short', required: false, text: { en: 'Why?' } } as const;
  const form = { ...defaultApplyForm(community.idHex, urls), questions: [question], pow: 0 };
  relay.add(await buildApplyFormEvent({ ...form, movedTo: key.pk }, formerKey));
  relay.add(await buildApplyFormEvent(form, key));
  await putUpSignpost(pool, community, owner, { forms: [key.pk, formerKey.pk], relays: [relay.url], failure: '' });
  otherRelay.script({ silent: true });
  // The silent relay never times out here, so a screen that waited for it would stay empty.
  const within = AbortSignal.timeout.bind(AbortSignal);
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => within(ms < 8_000 ? ms / 4 : 60_000));
  onTestFinished(() => void vi.restoreAllMocks());
  settings.OSTREL_APPLY = applyFormNaddr(formerKey.pk, urls);
  // Imported late, because the settings are read when the module is loaded.
  const { ApplyGate } = await import('./apply-gate.tsx');

  let screen: HTMLElement | null = null;
  const open = () =>
    showScreen(
      <div ref={(node) => void (screen = node)}>
        <ApplyGate communityId={community.idHex} />
      </div>,
    );
  let close = open();
  await vi.waitFor(() => expect(screen?.textContent).toContain('Why?'), 10_000);
  screen!.querySelector('form')!.dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }));
  await vi.waitFor(() => expect(screen?.textContent).toContain('Application sent'), 5_000);
  [...screen!.querySelectorAll('button')].find(({ textContent }) => textContent === 'Withdraw')!.click();
  await vi.waitFor(() => expect(screen?.textContent).toContain('Why?'), 5_000);
  close();

  const [sent] = readSentApplications(applicant.pubkey);
  const refusal = { verdict: 'reject', retryAfter: null };
  const answer = buildApplyRumor(key.pk, decisionRecordId(applicationIdOf(sent!.d)!), refusal);
  relay.add(await giftWrapApplyPayload(answer, applicant.pubkey, new SecretKeySigner(key.sk)));
  close = open();
  await vi.waitFor(() => expect(screen?.textContent).toContain("You can't apply again."), 10_000);
  close();
});
