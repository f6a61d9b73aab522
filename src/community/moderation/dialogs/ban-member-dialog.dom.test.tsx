import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { BanMemberDialog, type BanMemberDialogProps } from './ban-member-dialog.tsx';

test('a ban that takes its time shows how far it is, and that the banned member reads on until then', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  const onConfirm: BanMemberDialogProps['onConfirm'] = ({ onPhase, onRekeyProgress }) => {
    onPhase?.('rekey');
    onRekeyProgress?.({ step: 'carrying', done: 41, total: 1_284 });
    return new Promise(() => {});
  };
  const targets = [newMember().pubkey];
  onTestFinished(showScreen(<BanMemberDialog willRotate onClose={() => {}} {...{ onConfirm, targets }} />));
  const buttonOf = () => [...document.querySelectorAll('button')].find((button) => button.textContent === 'Ban member');
  await vi.waitFor(() => expect(buttonOf()).toBeDefined(), 5_000);
  expect(document.body.textContent).not.toContain('still reads');
  buttonOf()!.click();
  await vi.waitFor(() => {
    const { textContent } = document.body;
    expect(textContent).toContain('42 of 1284');
    expect(textContent).toContain('Until this has ended, the banned member still reads');
  });
});
