import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import type { BanRequest } from '../actions/ban-members.ts';
import { BanMemberDialog, type BanMemberDialogProps } from './ban-member-dialog.tsx';
import { RotateKeysDialog } from './rotate-keys-dialog.tsx';

test('the ban dialog shows its progress, and that the banned member can still read until it ends', async () => {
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

const DIALOGS = [
  [
    'Ban member',
    (onConfirm: (request: Pick<BanRequest, 'listing' | 'onPhase'>) => Promise<void>) => (
      <BanMemberDialog willRotate onClose={() => {}} onConfirm={onConfirm} targets={[newMember().pubkey]} />
    ),
  ],
  [
    'Change keys',
    (onConfirm: (request: Pick<BanRequest, 'listing' | 'onPhase'>) => Promise<void>) => (
      <RotateKeysDialog
        memberCount={2}
        privateChannelCount={0}
        strandsForeignLinks={false}
        onClose={() => {}}
        onConfirm={onConfirm}
      />
    ),
  ],
] as const;

test.each(DIALOGS)(
  '%s: after ten minutes, the dialog offers to continue with the known members',
  async (action, show) => {
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
    onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
    let enough: AbortSignal | undefined;
    const close = showScreen(
      show(({ listing, onPhase }) => {
        onPhase?.('members');
        listing?.onProgress?.(4_500);
        enough = listing?.enough;
        return new Promise(() => {});
      }),
    );
    onTestFinished(close);
    const buttonOf = (text: string) => [...document.querySelectorAll('button')].find((one) => one.textContent === text);
    const press = async (text: string) => {
      await vi.waitFor(() => expect(buttonOf(text)).toBeDefined(), 5_000);
      buttonOf(text)!.click();
    };
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await press(action);
    await vi.waitFor(() => expect(document.body.textContent).toContain('Reading the member list (4500)'));
    await vi.advanceTimersByTimeAsync(590_000);
    expect(buttonOf('Go on with known members')).toBeUndefined();
    await vi.advanceTimersByTimeAsync(10_000);
    await press('Go on with known members');
    expect(enough?.aborted).toBe(true);
  },
);
