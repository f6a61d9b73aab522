import { act, useState, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { CurrentUser } from '#src/core/contracts/account.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { useVoiceMessage, type VoiceMessage } from './use-voice-message.ts';

const upload = vi.hoisted(() => vi.fn<() => Promise<{ url: string }>>());
vi.mock(import('../attach/upload-attachment.ts'), () => ({ uploadSealed: upload }) as never);
vi.mock(import('#src/media/upload/use-upload-file.ts'), () => ({ useMediaUploads: () => ({}) }) as never);
vi.mock(import('./record-voice.ts'), () => {
  const recording = { audio: new Blob(['la'], { type: 'audio/ogg' }), seconds: 2, waveform: [1] };
  return {
    recordVoice: async () => {
      let stop = () => {};
      const stopped = new Promise((resolve) => (stop = () => resolve(recording)));
      return { stop, recording: stopped };
    },
  } as never;
});

const show = (composer: ReactNode): Root => {
  const root = createRoot(document.createElement('div'));
  const signedIn = { user: { pubkey: ANN }, users: [] } as unknown as CurrentUser;
  act(() => root.render(<CurrentUserContext value={signedIn}>{composer}</CurrentUserContext>));
  return root;
};

const begin = (voice: VoiceMessage) =>
  act(async () => {
    void voice.start();
    await sleep(1);
  });

const ANN = 'a'.repeat(64) as Pubkey;
const shown = new Map<string, Toast>();
const release = presentToasts({ show: (toast) => shown.set(toast.id, toast), dismiss: (id) => shown.delete(id) });
afterEach(release);

test('a recording whose upload fails after its chat was closed can be sent again from a toast', async () => {
  setActivePubkey(ANN);
  const send = vi.fn<(content: string) => Promise<void>>().mockResolvedValue(undefined);
  let voice: VoiceMessage | undefined;
  const Composer = () => {
    voice = useVoiceMessage('chat', { groupId: 'chat', sendOverride: send }, () => {});
    return null;
  };
  const root = show(<Composer />);
  await begin(voice!);

  let fail = () => {};
  upload.mockReturnValueOnce(new Promise((_, reject) => (fail = () => reject(new Error('no network')))));
  let sending: Promise<void> | undefined;
  await act(async () => void (sending = voice?.send()));
  await vi.waitFor(() => expect(upload).toHaveBeenCalled());
  act(() => root.unmount());
  fail();
  await sending;
  const { onClick } = [...shown.values()][0]!.action!.props as { readonly onClick: () => void };

  upload.mockResolvedValue({ url: 'https://media.example/1.ogg' });
  onClick();
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('https://media.example/1.ogg', expect.anything()));
  await runExitResets();
  expect(shown.size).toBe(0);
});

test('a recording stops when the user opens another chat, and is kept unsent until the logout', async () => {
  setActivePubkey(ANN);
  upload.mockClear();
  let voice: VoiceMessage | undefined;
  const Composer = ({ chat }: { readonly chat: string }) => {
    voice = useVoiceMessage(chat, { groupId: chat, sendOverride: async () => {} }, () => {});
    return null;
  };
  const statusIn = async (chat: string, run: (message: VoiceMessage) => Promise<void> = async () => {}) => {
    const root = show(<Composer chat={chat} />);
    await run(voice!);
    await act(async () => {});
    const { status } = voice!.state;
    act(() => root.unmount());
    return status;
  };
  expect(await statusIn('attic', begin)).toBe('recording');
  expect(await statusIn('yard')).toBe('idle');
  expect(await statusIn('attic')).toBe('recorded');
  expect(await statusIn('attic')).toBe('recorded');
  expect(upload).not.toHaveBeenCalled();
  await runExitResets();
  expect(await statusIn('attic')).toBe('idle');
});

test('a recording stops when the list of chats covers it, and is kept', async () => {
  setActivePubkey(ANN);
  let voice: VoiceMessage | undefined;
  let cover = () => {};
  const Composer = () => {
    voice = useVoiceMessage('porch', { groupId: 'porch', sendOverride: async () => {} }, () => {});
    return null;
  };
  const Pane = () => {
    const [isCovered, setIsCovered] = useState(false);
    cover = () => setIsCovered(true);
    return (
      <PaneCoveredContext value={isCovered}>
        <Composer />
      </PaneCoveredContext>
    );
  };
  const root = show(<Pane />);
  await begin(voice!);
  expect(voice!.state.status).toBe('recording');
  await act(async () => cover());
  expect(voice!.state.status).toBe('recorded');
  act(() => root.unmount());
});
