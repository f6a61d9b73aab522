import { useEffect, useEffectEvent, useRef } from 'react';
import type { WatchState } from '../watch-state.ts';
import { type SteeredPlayer, type Steering, type SteeringListener, steerPlayer } from './steer-player.ts';

interface SteeringOptions<Element> extends SteeringListener {
  readonly state: WatchState;
  readonly steer: (element: Element) => SteeredPlayer;
}

/** Keeps the player in this element in sync with the others. Returns a function that synchronises it again. */
export function useSteering<Element>(element: Element | null, options: SteeringOptions<Element>): () => void {
  const { state } = options;
  const steering = useRef<Steering>(undefined);
  const start = useEffectEvent((player: Element) => options.steer(player));
  const onReady = useEffectEvent(() => options.onReady?.());
  const onPlayback = useEffectEvent<SteeringListener['onPlayback']>((playback) => options.onPlayback(playback));
  const onEnded = useEffectEvent<SteeringListener['onEnded']>((time) => options.onEnded(time));
  useEffect(() => {
    if (!element) return undefined;
    const started = steerPlayer(start(element), {
      onReady: () => onReady(),
      onPlayback: (playback) => onPlayback(playback),
      onEnded: (time) => onEnded(time),
    });
    steering.current = started;
    return started.end;
  }, [element]);
  useEffect(() => steering.current?.follow(state), [element, state]);
  return () => steering.current?.follow(state);
}
