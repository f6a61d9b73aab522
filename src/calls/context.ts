// Contexts with the state of the current call, for components inside and outside it. They are provided by `provider/`
// and `rooms/`.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { controlsOf, presentationOf } from './provider/call-controls.ts';
import { useHeldCallStore } from './provider/held-call.ts';
import type { HevcScreenShareControl } from './sharing/hevc-types.ts';
import type {
  ActiveCall,
  CallIdentityResolver,
  CallSummary,
  DmCallTarget,
  MediaIdentity,
  RecordingSignals,
  TavrineCallTarget,
  VoiceReaction,
} from './types.ts';

export interface CallContextValue {
  readonly activeCall: ActiveCall | undefined;
  readonly joinCall: (relayUrl: RelayUrl, groupId: string) => void;
  readonly joinDmCall: (target: DmCallTarget) => void;
  readonly joinTavrineCall: (target: TavrineCallTarget) => void;
  readonly leaveCall: () => void;
  readonly stageOpen: boolean;
  readonly toggleStage: () => void;
  readonly setStageOpen: (isOpen: boolean) => void;
  readonly stageVisible: boolean;
  readonly stageDocked: boolean;
  /** The call is being left, and its bar and stage are fading out. */
  readonly exiting: boolean;
  readonly stageFloating: boolean;
  readonly floatingVariant: 'desktop' | 'mobile' | undefined;
  /** The height of the bar at the bottom of narrow screens, in pixels. */
  readonly callBarHeight: number;
  readonly setCallBarHeight: (height: number) => void;
  readonly floatingHidden: boolean;
  readonly setFloatingHidden: (isHidden: boolean) => void;
  /** Opens the conversation that the call belongs to. */
  readonly focusActiveCall: (() => void) | undefined;
  readonly registerFocusActiveCall: (focus: (() => void) | undefined) => void;
  readonly registerCallSummary: (summary: CallSummary | undefined) => void;
  readonly setSpeakingPubkeys: (people: ReadonlySet<Pubkey>) => void;
  readonly setMutedPubkeys: (people: ReadonlySet<Pubkey>) => void;
  readonly setStreamingPubkeys: (people: ReadonlySet<Pubkey>) => void;
  readonly watchStream: (owner: string) => void;
  readonly stopWatchingStream: (owner: string) => void;
  readonly setRaisedHands: (people: ReadonlySet<Pubkey>) => void;
  readonly setVoiceRoomPubkeys: (people: readonly Pubkey[] | undefined) => void;
}

/** Separate from the call itself, because it changes whenever someone speaks. */
export interface VoiceActivityValue {
  readonly speakingPubkeys: ReadonlySet<Pubkey>;
  readonly mutedPubkeys: ReadonlySet<Pubkey>;
  readonly streamingPubkeys: ReadonlySet<Pubkey>;
  readonly watchedStreams: ReadonlySet<string>;
  readonly raisedHands: ReadonlySet<Pubkey>;
  /** Undefined until the room has reported them. */
  readonly voiceRoomPubkeys: readonly Pubkey[] | undefined;
}

export function useCall(): CallContextValue {
  const store = useHeldCallStore();
  const held = useSyncExternalStore(store.subscribe, store.held);
  return { ...held, ...presentationOf(held), ...controlsOf(store).actions };
}

export function useVoiceActivity(): VoiceActivityValue {
  const { activity, subscribeToActivity } = controlsOf(useHeldCallStore());
  return useSyncExternalStore(subscribeToActivity, activity);
}

/** Features that only community calls have. */
export interface CallFeaturesValue {
  readonly enabled: boolean;
  readonly myHandRaised: boolean;
  readonly toggleHand: () => void;
  readonly sendReaction: (emoji: string) => void;
  readonly reactions: readonly VoiceReaction[];
  readonly hevcScreenShare: HevcScreenShareControl | undefined;
  readonly recording: RecordingSignals | undefined;
}

export const CallFeaturesContext = createContext<CallFeaturesValue>({
  enabled: false,
  myHandRaised: false,
  toggleHand: () => {},
  sendReaction: () => {},
  reactions: [],
  hevcScreenShare: undefined,
  recording: undefined,
});
export const useCallFeatures = (): CallFeaturesValue => useContext(CallFeaturesContext);

/** In calls of relay groups, identities begin with the person's public key. */
const byLeadingKey: CallIdentityResolver = (identity) => ({
  pubkey: /^[0-9a-f]{64}/.exec(identity)?.[0] ?? identity,
  verified: true,
  role: 'member',
});

export const CallIdentityContext = createContext<CallIdentityResolver>(byLeadingKey);
export const useCallIdentityResolver = (): CallIdentityResolver => useContext(CallIdentityContext);

/** True while a lost connection is being restored. */
export const RejoiningContext = createContext(false);

export interface StreamWatching {
  readonly watching: ReadonlySet<string>;
  readonly watch: (owner: string) => void;
  readonly stopWatching: (owner: string) => void;
}

/** The shared screens that the user is watching. */
export const StreamWatchingContext = createContext<StreamWatching>({
  watching: new Set(),
  watch: () => {},
  stopWatching: () => {},
});
export const useStreamWatching = (): StreamWatching => useContext(StreamWatchingContext);

/** The identities of the current speakers, loudest first. */
export const SpeakingContext = createContext<readonly MediaIdentity[]>([]);
export const useSpeakingIdentities = (): readonly MediaIdentity[] => useContext(SpeakingContext);
