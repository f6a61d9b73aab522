// The actions for the device's current call, and the activity of its participants.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { CallContextValue, VoiceActivityValue } from '../context.ts';
import type { ActiveCall } from '../types.ts';
import { type HeldCall, type HeldCallStore, merge } from './held-call.ts';

/** How long the call's bar and stage take to fade out. */
const LEAVE_MS = 200;

const NOBODY: ReadonlySet<Pubkey> = new Set();

type CallControls = ReturnType<typeof createControls>;

const controls = new WeakMap<HeldCallStore, CallControls>();

/** Returns the same object for the same store. */
export function controlsOf(store: HeldCallStore): CallControls {
  const known = controls.get(store) ?? createControls(store);
  controls.set(store, known);
  return known;
}

function createControls({ end, held, update }: HeldCallStore) {
  let activity: VoiceActivityValue = {
    speakingPubkeys: NOBODY,
    mutedPubkeys: NOBODY,
    streamingPubkeys: NOBODY,
    watchedStreams: NOBODY,
    raisedHands: NOBODY,
    voiceRoomPubkeys: undefined,
  };
  let leaving: ReturnType<typeof setTimeout> | undefined;
  const changes = new Listeners();

  const updateActivity = (next: Partial<VoiceActivityValue>) => {
    activity = merge(activity, next);
    changes.notify();
  };
  const setterOf =
    (name: 'speakingPubkeys' | 'mutedPubkeys' | 'streamingPubkeys' | 'raisedHands') =>
    (people: ReadonlySet<Pubkey>) => {
      if (people.size !== activity[name].size || [...people].some((each) => !activity[name].has(each))) {
        updateActivity({ [name]: people });
      }
    };
  const join = (activeCall: ActiveCall) => {
    clearTimeout(leaving);
    // Watched streams are kept if the channel only gets new keys, which leads to a new room.
    if (activeCall.groupId !== held().activeCall?.groupId) updateActivity({ watchedStreams: NOBODY });
    update({ activeCall, exiting: false, stageOpen: true });
  };

  const actions = {
    joinCall: (relayUrl, groupId) => join({ relayUrl, groupId }),
    joinDmCall: (dm) => join({ relayUrl: dm.broker, groupId: dm.callId, dm, dmPeer: dm.peer }),
    joinTavrineCall: (tavrine) => join({ relayUrl: tavrine.broker, groupId: tavrine.channel.idHex, tavrine }),
    leaveCall: () => {
      updateActivity({
        speakingPubkeys: NOBODY,
        mutedPubkeys: NOBODY,
        raisedHands: NOBODY,
        voiceRoomPubkeys: undefined,
      });
      update({ exiting: true, stageOpen: false, floatingHidden: false });
      clearTimeout(leaving);
      leaving = setTimeout(end, LEAVE_MS);
    },
    toggleStage: () => {
      const { floatingHidden, stageOpen, stageSlots } = held();
      update(stageSlots.length > 0 ? { stageOpen: !stageOpen } : { floatingHidden: !floatingHidden });
    },
    setStageOpen: (stageOpen) => update({ stageOpen }),
    setCallBarHeight: (callBarHeight) => update({ callBarHeight }),
    setFloatingHidden: (floatingHidden) => update({ floatingHidden }),
    registerFocusActiveCall: (focusActiveCall) => update({ focusActiveCall }),
    registerCallSummary: (summary) => update({ summary }),
    setSpeakingPubkeys: setterOf('speakingPubkeys'),
    setMutedPubkeys: setterOf('mutedPubkeys'),
    setStreamingPubkeys: setterOf('streamingPubkeys'),
    setRaisedHands: setterOf('raisedHands'),
    setVoiceRoomPubkeys: (people) => {
      if (people?.join() !== activity.voiceRoomPubkeys?.join()) updateActivity({ voiceRoomPubkeys: people });
    },
    watchStream: (owner) => {
      updateActivity({ watchedStreams: new Set([...activity.watchedStreams, owner]) });
      update(held().stageSlots.length > 0 ? { stageOpen: true } : { floatingHidden: false });
    },
    stopWatchingStream: (owner) => {
      if (!activity.watchedStreams.has(owner)) return;
      updateActivity({ watchedStreams: new Set([...activity.watchedStreams].filter((each) => each !== owner)) });
    },
  } satisfies Partial<CallContextValue>;

  return {
    actions,
    placeFloating: (element: HTMLElement | null, variant: 'desktop' | 'mobile' = 'desktop') =>
      update({ [variant]: element ?? undefined }),
    activity: () => activity,
    subscribeToActivity: (listener: () => void) => changes.subscribe(listener),
  };
}

/** Derives where the call is shown. */
export function presentationOf({ activeCall, desktop, exiting, floatingHidden, mobile, ...held }: HeldCall) {
  const stageDocked = activeCall !== undefined && held.stageSlots.length > 0;
  const isFloating = activeCall !== undefined && !stageDocked && !floatingHidden && !exiting;
  const floatingVariant = desktop ? ('desktop' as const) : mobile && ('mobile' as const);
  return {
    stageDocked,
    floatingVariant,
    isFloating,
    stageFloating: isFloating && floatingVariant !== undefined,
    stageVisible: stageDocked ? held.stageOpen : isFloating,
  };
}
