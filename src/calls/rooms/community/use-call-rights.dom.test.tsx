import { Room } from 'livekit-client';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import type { VoicePresent } from '../../signals/presence.ts';
import { useCallRights } from './use-call-rights.ts';

const self = 'a'.repeat(64) as Pubkey;
const channel = { idHex: 'c'.repeat(64) as ChannelId, isPrivate: false } as CommunityChannel;

test.each<[string, denied: bigint, isMutedByModerator: boolean, off: readonly string[], told: readonly string[]]>([
  ['may do everything', 0n, false, [], []],
  ['may not speak', P.SPEAK, false, ['microphone'], ["You can't speak in this call."]],
  ['was muted by a moderator', 0n, true, ['microphone'], ['A moderator muted you']],
  ['may not show video', P.VIDEO, false, ['camera'], ["You can't share your camera or screen in this call."]],
  // The end of the call has its own notice.
  ['may not join', P.CONNECT, false, ['microphone', 'camera'], []],
])('what a member sends is turned off with the reason, if the member %s', (_, denied, serverMuted, off, told) => {
  const room = new Room();
  const { localParticipant } = room;
  vi.spyOn(localParticipant, 'isMicrophoneEnabled', 'get').mockReturnValue(true);
  vi.spyOn(localParticipant, 'isCameraEnabled', 'get').mockReturnValue(true);
  const turnedOff: string[] = [];
  vi.spyOn(localParticipant, 'setMicrophoneEnabled').mockImplementation(async () => void turnedOff.push('microphone'));
  vi.spyOn(localParticipant, 'setCameraEnabled').mockImplementation(async () => void turnedOff.push('camera'));
  const titles: unknown[] = [];
  const release = presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} });
  titles.length = 0; // Toasts of the previous test case are still open.

  const control = controlStateWith({
    ownerHex: 'b'.repeat(64) as Pubkey,
    roster: { everyone: DEFAULT_EVERYONE_PERMISSIONS & ~denied, roles: [], grants: [] },
  });
  const present = [{ author: self, serverMuted } as VoicePresent];
  function Call() {
    useCallRights(room, { control, channel, timeouts: undefined, present, self });
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Call />));
  expect(turnedOff).toEqual(off);
  expect(titles).toEqual(told);
  act(() => root.unmount());
  release();
});
