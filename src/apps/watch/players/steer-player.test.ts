import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NOTHING_WATCHED, type WatchState } from '../watch-state.ts';
import { type Playback, type PlayerNews, type SteeredPlayer, steerPlayer } from './steer-player.ts';

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

/** A player that takes this long to load after seeking. */
function openPlayer(loadingMs: number) {
  let playback: Playback = { playing: false, time: 0, rate: 1 };
  let sinceMs = Date.now();
  let isLoading = false;
  let emit: (news: PlayerNews) => void = () => {};
  const reports: string[] = [];
  const now = (): Playback => {
    const passed = playback.playing && !isLoading ? (Date.now() - sinceMs) / 1000 : 0;
    return { ...playback, time: playback.time + passed };
  };
  const go = (to: Playback) => {
    playback = to;
    isLoading = true;
    setTimeout(() => {
      isLoading = false;
      sinceMs = Date.now();
      emit('acted');
    }, loadingMs);
  };
  const player: SteeredPlayer = {
    read: () => (isLoading ? undefined : now()),
    follow: go,
    watch(listener) {
      emit = listener;
      return () => {};
    },
  };
  const steering = steerPlayer(player, {
    onPlayback: ({ playing, time }) => reports.push(`${playing ? 'plays' : 'rests'} at ${Math.round(time)}`),
    onEnded: () => reports.push('ended'),
  });
  return { now, reports, steering, act: (change: Partial<Playback>) => go({ ...now(), ...change }) };
}
const shared = (change: Partial<WatchState>): WatchState => ({ ...NOTHING_WATCHED, at: Date.now(), ...change });

test.each([
  ['a quick', 50, 0.5],
  ['a slow', 3_000, 3.5],
])('%s player follows the shared position without reporting it back', (_, loadingMs, behind) => {
  const { now, reports, steering } = openPlayer(loadingMs);
  steering.follow(shared({ playing: true, time: 100 }));
  vi.advanceTimersByTime(20_000);
  expect(now().playing).toBe(true);
  expect(Math.abs(now().time - 120)).toBeLessThan(behind);
  steering.follow(shared({ playing: false, time: 40 }));
  vi.advanceTimersByTime(20_000);
  expect(now()).toMatchObject({ playing: false, time: 40 });
  expect(reports).toEqual([]);
});

test('steerPlayer reports each user action once, also right after a shared change', () => {
  const { act, reports, steering } = openPlayer(50);
  steering.follow(shared({ playing: true, time: 100 }));
  vi.advanceTimersByTime(1_000);
  act({ time: 300 });
  vi.advanceTimersByTime(1_000);
  act({ playing: false });
  vi.advanceTimersByTime(1_000);
  expect(reports).toEqual(['plays at 300', 'rests at 301']);
  steering.follow(shared({ playing: true, time: 300 }));
  vi.advanceTimersByTime(5_000);
  steering.follow(shared({ playing: false, time: 305 }));
  vi.advanceTimersByTime(100);
  act({ playing: true });
  vi.advanceTimersByTime(10_000);
  expect(reports.slice(2)).toEqual(['plays at 305']);
});
