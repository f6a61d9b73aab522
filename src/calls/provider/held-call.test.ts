import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { TavrineCallTarget } from '../types.ts';
import { controlsOf, presentationOf } from './call-controls.ts';
import { createHeldCall, type HeldCallStore } from './held-call.ts';

const ANA = 'a'.repeat(64) as Pubkey;
const BEN = 'b'.repeat(64) as Pubkey;
const RELAY = 'wss://relay.example' as RelayUrl;
const targetIn = (idHex: string, pk: string) =>
  ({ broker: 'https://a.example', channel: { idHex, voice: { room: { pk } } } }) as TavrineCallTarget;
const place = (name: string) => ({ name }) as unknown as HTMLElement;

let store: HeldCallStore;
beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  store = createHeldCall();
});
const shown = () => presentationOf(store.held());

test('leaving a call takes effect after a short delay, and a call joined meanwhile stays', async () => {
  const { joinCall, leaveCall } = controlsOf(store).actions;
  joinCall(RELAY, 'one');
  leaveCall();
  await vi.advanceTimersByTimeAsync(150);
  leaveCall();
  await vi.advanceTimersByTimeAsync(150);
  expect(store.held()).toMatchObject({ exiting: true, activeCall: { groupId: 'one' } });

  joinCall(RELAY, 'two');
  await vi.advanceTimersByTimeAsync(500);
  expect(store.held()).toMatchObject({ exiting: false, activeCall: { groupId: 'two' } });

  leaveCall();
  await vi.advanceTimersByTimeAsync(200);
  expect(store.held()).toMatchObject({ exiting: false, activeCall: undefined });
});

test('the stage is docked in the newest registered slot, or else shown in a floating window', () => {
  const { joinCall, toggleStage } = controlsOf(store).actions;
  const { registerCallStageSlot } = store;
  joinCall(RELAY, 'one');
  controlsOf(store).placeFloating(place('window'), 'mobile');
  expect(shown()).toMatchObject({
    stageDocked: false,
    stageFloating: true,
    floatingVariant: 'mobile',
    stageVisible: true,
  });

  toggleStage();
  expect(shown()).toMatchObject({ stageFloating: false, stageVisible: false });
  const [first, second] = [place('first'), place('second')];
  const release = registerCallStageSlot(first);
  registerCallStageSlot(second);
  registerCallStageSlot(second);
  expect(store.held().stageSlots).toEqual([first, second]);
  // A hidden floating window is shown again after the call's page has been left.
  expect(store.held().floatingHidden).toBe(false);
  expect(shown()).toMatchObject({ stageDocked: true, stageFloating: false, stageVisible: true });
  toggleStage();
  expect(shown().stageVisible).toBe(false);
  release();
  expect(store.held().stageSlots).toEqual([second]);
});

test('a watched stream stays watched when the channel gets new keys, but not in another channel', () => {
  const { joinTavrineCall, setFloatingHidden, stopWatchingStream, watchStream } = controlsOf(store).actions;
  joinTavrineCall(targetIn('one', 'old key'));
  setFloatingHidden(true);
  watchStream(ANA);
  watchStream(BEN);
  stopWatchingStream(BEN);
  expect(store.held().floatingHidden).toBe(false);
  joinTavrineCall(targetIn('one', 'new key'));
  expect([...controlsOf(store).activity().watchedStreams]).toEqual([ANA]);
  joinTavrineCall(targetIn('another', 'key'));
  expect(controlsOf(store).activity().watchedStreams.size).toBe(0);
});

test('setting the same users again keeps the activity object', () => {
  const { setMutedPubkeys, setVoiceRoomPubkeys } = controlsOf(store).actions;
  setMutedPubkeys(new Set([ANA, BEN]));
  setVoiceRoomPubkeys([ANA, BEN]);
  const before = controlsOf(store).activity();
  setMutedPubkeys(new Set([BEN, ANA]));
  setVoiceRoomPubkeys([ANA, BEN]);
  expect(controlsOf(store).activity()).toBe(before);
  setVoiceRoomPubkeys([BEN, ANA]);
  expect(controlsOf(store).activity().voiceRoomPubkeys).toEqual([BEN, ANA]);
});
