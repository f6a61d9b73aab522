import { ConnectionState } from 'livekit-client';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { steadyMs } from '#src/core/clock.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { playScreenShareStartTone, playScreenShareStopTone } from '../audio/tones.ts';
import { useCall, useCallIdentityResolver, useSpeakingIdentities } from '../context.ts';
import { useRoomState } from '../rooms/room-state.ts';
import { CallControlsBar } from './call-controls-bar.tsx';
import type { CallStatusProps } from './call-status.tsx';
import { DockedStage } from './docked-stage.tsx';
import { FloatingView } from './floating/floating-view.tsx';
import { countCallPeople } from './people.ts';
import { AudioStage } from './people/audio-stage.tsx';
import { useAudioPeople } from './people/use-audio-people.ts';
import { ReactionsOverlay } from './reactions/reactions-overlay.tsx';
import { StageHeader } from './stage-header.tsx';
import { Theater, TheaterPictures } from './theater.tsx';
import { isVideoTile, OWN_SCREEN_KEY, shareKeysOf } from './tiles/plan-tiles.ts';
import { GAP, STRIP } from './tiles/place-tiles.ts';
import { TileArea } from './tiles/tile-area.tsx';
import { useStagePlan } from './use-stage-plan.ts';

/** If video starts this soon after joining, the user most likely joined to watch it. */
const OPENS_WITHIN_MS = 10_000;

export interface CallStageProps {
  /** Whether the user wants to see video, not only the list of people. */
  readonly open: boolean;
}

/**
 * Everything visible of a call except its bar: above its conversation, in a small window on other pages, or over the
 * whole page.
 */
export function CallStage({ open }: CallStageProps) {
  const { setStageOpen, stageFloating, floatingVariant, stageDocked, exiting } = useCall();
  const { participants } = useRoomState();
  const resolve = useCallIdentityResolver();
  const speaking = useSpeakingIdentities();
  const isWide = useIsDesktop();
  const { tiles, sharers } = useStagePlan();
  const peopleCount = countCallPeople(participants, resolve);
  const status = useCallStatus(peopleCount);
  const [focusedKey, setFocusedKey] = useState<string>();
  const [shareKey, setShareKey] = useState<string>();
  const [isTheater, setTheater] = useState(false);
  const [hasDocked, setHasDocked] = useState(false);
  const [couldShow, setCouldShow] = useState(false);
  const audio = useAudioPeople(participants, speaking, isTheater ? 'theater' : 'docked');
  const shareKeys = shareKeysOf(tiles);
  const hasVideo = tiles.some((tile) => isVideoTile(tile) || tile.key === OWN_SCREEN_KEY);

  // The focused tile has gone.
  if (focusedKey && !tiles.some(({ key }) => key === focusedKey)) setFocusedKey(undefined);
  if (isTheater && !open) setTheater(false);
  // The conversation may make room for the stage only after the first video has started.
  if (stageDocked && !hasDocked) setHasDocked(true);
  const canShow = hasVideo && hasDocked;
  if (canShow !== couldShow) {
    setCouldShow(canShow);
    // A small screen has no room for video beside the conversation.
    if (canShow && !isWide && stageDocked && open) setTheater(true);
  }

  const focus = (key: string | undefined) => {
    setFocusedKey(key);
    if (key && shareKeys.includes(key)) setShareKey(key);
  };
  const toggleFocus = (key: string) => focus(key === focusedKey ? undefined : key);
  const selectShare = (key: string) => {
    setShareKey(key);
    if (focusedKey && shareKeys.includes(focusedKey)) setFocusedKey(key);
  };
  const toggleTheater = () => {
    if (!isTheater) setStageOpen(true);
    setTheater(!isTheater);
  };

  useFirstVideo(hasVideo, () => setStageOpen(true));
  useNewShare(shareKeys, (key) => {
    focus(key);
    setStageOpen(true);
  });
  useShareTones(sharers);

  const header = {
    status,
    peopleCount,
    onShowAll: focusedKey ? () => focus(undefined) : undefined,
    isTheater,
    onToggleTheater: toggleTheater,
  };
  const pictures = (
    <TileArea
      tiles={tiles}
      peopleCount={peopleCount}
      speaking={speaking}
      focusedKey={focusedKey}
      onToggleFocus={toggleFocus}
      hasOverlay={isTheater}
    />
  );
  const avatars = (
    <AudioStage
      variant={isTheater ? 'theater' : 'docked'}
      people={audio.people}
      overflow={audio.overflow}
      pending={audio.pending}
      backdrop={audio.peer}
      speaking={speaking}
      status={status}
      hasVideo={hasVideo}
      onShowVideo={() => setStageOpen(true)}
      onToggleTheater={toggleTheater}
      exiting={exiting}
      wide={isWide}
    />
  );
  if (isTheater) {
    return (
      <Theater onClose={() => setTheater(false)}>
        {hasVideo ? (
          <TheaterPictures
            header={<StageHeader {...header} />}
            stripHeight={focusedKey && tiles.length > 1 ? STRIP.height + GAP : 0}
          >
            {pictures}
            <ReactionsOverlay />
          </TheaterPictures>
        ) : (
          avatars
        )}
      </Theater>
    );
  }
  const hasPictures = open && hasVideo && !exiting;
  return (
    <KeptFocus view={stageFloating ? 'window' : hasPictures ? 'pictures' : 'faces'}>
      {stageFloating ? (
        <FloatingView
          tiles={tiles}
          speaking={speaking}
          focusedKey={focusedKey}
          shareKey={shareKey}
          onSelectShare={selectShare}
          onToggleFocus={toggleFocus}
          hasControls={floatingVariant === 'desktop'}
        />
      ) : hasPictures ? (
        <DockedStage>
          <StageHeader {...header} onHideVideo={() => setStageOpen(false)} />
          {pictures}
          <CallControlsBar />
          <ReactionsOverlay />
        </DockedStage>
      ) : (
        avatars
      )}
    </KeptFocus>
  );
}

interface KeptFocusProps {
  readonly view: 'window' | 'pictures' | 'faces';
  readonly children: ReactNode;
}

/** All views have the same buttons. When one view replaces another, the button that had focus gets it again. */
function KeptFocus({ children, view }: KeptFocusProps) {
  const stage = useRef<HTMLDivElement>(null);
  const control = useRef<string>(undefined);
  // Not a layout effect, because a stage that leaves its window isn't in the document until all of those have run.
  useEffect(() => {
    // The window appears when another page opens, which decides itself what gets the focus.
    if (view === 'window') control.current = undefined;
    if (!control.current || document.activeElement !== document.body) return;
    stage.current?.querySelector<HTMLElement>(`[data-control="${control.current}"]`)?.focus({ preventScroll: true });
  }, [view]);
  return (
    <div
      ref={stage}
      className="contents"
      onFocus={({ target }) => {
        control.current = target.dataset['control'];
      }}
      onBlur={() => {
        control.current = undefined;
      }}
    >
      {children}
    </div>
  );
}

/** A direct call's duration counts from the moment in which the other person joins. */
function useCallStatus(peopleCount: number): CallStatusProps {
  const isDirect = useCall().activeCall?.dm !== undefined;
  const [mountedMs] = useState(steadyMs);
  const [metMs, setMet] = useState<number>();
  if (isDirect && metMs === undefined && peopleCount > 1) setMet(steadyMs());
  return { calling: isDirect && metMs === undefined, since: metMs ?? mountedMs };
}

function useFirstVideo(hasVideo: boolean, onSoon: () => void): void {
  const [mountedMs] = useState(steadyMs);
  const hasCome = useRef(false);
  const notify = useEffectEvent(onSoon);
  useEffect(() => {
    if (!hasVideo || hasCome.current) return;
    hasCome.current = true;
    if (steadyMs() - mountedMs <= OPENS_WITHIN_MS) notify();
  }, [hasVideo, mountedMs]);
}

function useNewShare(keys: readonly string[], onNew: (key: string) => void): void {
  const known = useRef<readonly string[]>([]);
  const notify = useEffectEvent(onNew);
  useEffect(() => {
    const key = keys.find((each) => !known.current.includes(each));
    known.current = keys;
    if (key) notify(key);
  }, [keys]);
}

function useShareTones(sharers: readonly string[]): void {
  const { connection } = useRoomState();
  const known = useRef<readonly string[]>([]);
  const isConnected = useEffectEvent(() => connection === ConnectionState.Connected);
  useEffect(() => {
    const before = known.current;
    known.current = sharers;
    if (sharers.some((owner) => !before.includes(owner))) playScreenShareStartTone();
    else if (before.some((owner) => !sharers.includes(owner)) && isConnected()) playScreenShareStopTone();
  }, [sharers]);
}
