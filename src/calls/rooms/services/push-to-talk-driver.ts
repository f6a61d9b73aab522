import type { LocalParticipant } from 'livekit-client';
import { useEffect } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import type { PushToTalkBinding } from '#src/core/desktop/types.ts';
import { muteMicrophone } from '../../controls/mute-microphone.ts';
import {
  configurePushToTalk,
  onPushToTalkRelease,
  onPushToTalkState,
  setPushToTalkActive,
  setPushToTalkRuntime,
  usePushToTalkSettings,
} from '../../controls/push-to-talk.ts';
import { useMediaRoom } from '../room-state.ts';

const NOT_READY = { ready: false, pressed: false, bindingLabel: null };

/** In the desktop shell, lets a key control the microphone. */
export function PushToTalkDriver(): null {
  const { localParticipant } = useMediaRoom();
  const { binding, enabled } = usePushToTalkSettings();
  useEffect(
    () => (isDesktopShell() && enabled ? drivePushToTalk(localParticipant, binding) : undefined),
    [localParticipant, binding, enabled],
  );
  return null;
}

function drivePushToTalk(participant: LocalParticipant, binding: PushToTalkBinding): Release {
  const microphone = followingMicrophone(participant);
  let isStopped = false;
  let label = binding.label;
  let stopFollowing = () => {};

  const begin = async () => {
    const { bindingLabel, supported } = await configurePushToTalk(binding);
    if (isStopped || !supported) return;
    label = bindingLabel ?? label;
    stopFollowing = onPushToTalkState((pressed) => {
      setPushToTalkRuntime({ ready: true, pressed, bindingLabel: label });
      void microphone.turn(pressed);
    });
    await microphone.turn(false);
    if (isStopped) return;
    setPushToTalkRuntime({ ready: true, pressed: false, bindingLabel: label });
    void setPushToTalkActive(true);
  };
  const end = () => {
    if (isStopped) return;
    isStopped = true;
    stopFollowing();
    stopListening();
    setPushToTalkRuntime(NOT_READY);
    void setPushToTalkActive(false);
    void microphone.turn(false);
  };
  // After this, the microphone button is in control until the call ends.
  const stopListening = onPushToTalkRelease(end);
  setPushToTalkRuntime(NOT_READY);
  void begin();
  return end;
}

/** The key may change while the previous change is still being applied. The last state wins. */
function followingMicrophone(participant: LocalParticipant) {
  let wanted = false;
  let applied: boolean | undefined;
  let running: Promise<void> | undefined;
  const follow = async () => {
    while (applied !== wanted) {
      const next = wanted;
      if (next) {
        try {
          await participant.setMicrophoneEnabled(true);
        } catch (error) {
          console.warn('push-to-talk microphone toggle failed', error);
          applied = false;
          return;
        }
      } else await muteMicrophone(participant);
      applied = next;
    }
  };
  return {
    turn(isOn: boolean): Promise<void> {
      wanted = isOn;
      running ??= follow().finally(() => (running = undefined));
      return running;
    },
  };
}
