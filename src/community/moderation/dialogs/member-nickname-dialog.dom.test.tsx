import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { MemberNicknameDialog } from './member-nickname-dialog.tsx';

test('Enter does not submit a nickname that is too long', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  const onClose = vi.fn<() => void>();
  const onSubmit = vi.fn<() => Promise<void>>();
  onTestFinished(
    showScreen(<MemberNicknameDialog pubkey={newMember().pubkey} isSelf initial="Finn" {...{ onClose, onSubmit }} />),
  );
  const field = await vi.waitFor(() => {
    const found = document.querySelector('input');
    expect(found).not.toBeNull();
    return found!;
  }, 5_000);
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, 'F'.repeat(33));
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await vi.waitFor(() => expect(field.getAttribute('aria-invalid')).toBe('true'));
  field.form!.requestSubmit();
  expect(onClose).not.toHaveBeenCalled();
  expect(onSubmit).not.toHaveBeenCalled();
});
