import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForm } from '#src/community/admin/apply/apply-form.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyForm } from '#src/community/admin/apply/types.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { revokeInviteLink } from '#src/community/admin/invites/revoke-invite-links.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ApplyFormEditor } from './apply-form-editor.tsx';

vi.mock(import('#src/core/config/build-config.ts'), async (original) => ({
  ...(await original()),
  isConfiguredCommunity: () => true,
}));

const owner = newMember();

async function showEditor(device: AdminDevice): Promise<HTMLElement> {
  const { community, queryClient } = device;
  const page = { community, control: await device.state(), can: { manageMetadata: true } } as CommunityPage;
  let screen: HTMLElement | null = null;
  const close = showScreen(
    <CommunityPageContext value={page}>
      <main ref={(node) => void (screen ??= node)}>
        <ApplyFormEditor />
      </main>
    </CommunityPageContext>,
    queryClient,
  );
  onTestFinished(close);
  return vi.waitFor(() => {
    expect(screen).not.toBeNull();
    return screen!;
  });
}

test('saving the form keeps concurrent changes by other staff and updates the form’s relays', async () => {
  const device = await openSignedInDevice({ owner });
  const { community, pool, urls } = device;
  const key = deriveApplyFormKey(community.controlRoot!);
  const read = async () => (await fetchApplyForm(pool, key.pk, urls))!;
  const publish = async (form: ApplyForm, replaced?: { readonly createdAt: number }) =>
    pool.relay(urls[0]!).event(await buildApplyFormEvent(form, key, replaced));
  const question = { id: 'q', type: 'short', required: true, text: { en: 'Why?' }, maxLength: 300 } as const;
  const form = defaultApplyForm(community.idHex, ['wss://former.example']);
  await publish({ ...form, questions: [question], rules: { en: 'Be kind.' } });

  const screen = await showEditor(device);
  const click = (text: string) =>
    vi.waitFor(() => {
      const found = [...screen.querySelectorAll('button, label')].find(({ textContent }) => textContent === text);
      const control = found?.querySelector('input') ?? (found as HTMLButtonElement | undefined);
      expect(control?.disabled).toBe(false);
      control!.click();
    }, 5_000);
  await click('Paused');
  const opened = await read();
  await publish({ ...opened.descriptor, pow: 18, rules: { en: 'Be kind.', de: 'Sei nett.' } }, opened);
  await click('Save');
  await vi.waitFor(async () => expect((await read()).descriptor.status).toBe('paused'), 5_000);
  const rules = { en: 'Be kind.', de: 'Sei nett.' };
  expect((await read()).descriptor).toMatchObject({ pow: 18, rules, relays: urls });
});

test('the editor warns staff while the site’s invite link lets anyone join without the form', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  const device = await openSignedInDevice({ owner });
  const link = await createInviteLink(device.access());
  vi.stubGlobal('ENV', { OSTREL_APPLY: '', OSTREL_INVITE_URL: link });
  const reads = async (text: string) => {
    const screen = await showEditor(device);
    await vi.waitFor(() => expect(screen.textContent).toContain(text));
  };
  await reads('Anyone who opens this site joins');
  await revokeInviteLink(device.access(), { url: link });
  await reads('People can apply only once');
});
