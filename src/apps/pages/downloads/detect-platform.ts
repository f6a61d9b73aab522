import type { ReleaseOs } from '#src/shell/updates/app-releases.ts';

/** The first that fits: Android names Linux too. */
const AGENTS: readonly (readonly [RegExp, ReleaseOs])[] = [
  [/android/i, 'android'],
  [/iphone|ipad|ipod/i, 'ios'],
  [/macintosh|mac os x/i, 'macos'],
  [/windows|win32|win64/i, 'windows'],
  [/cros|linux|x11/i, 'linux'],
];

/** By what the browser says of itself. */
export function detectPlatform(userAgent: string, touchPoints = 0): ReleaseOs | undefined {
  const platform = AGENTS.find(([form]) => form.test(userAgent))?.[1];
  // iPads call themselves Macintosh, but no Mac has a touch screen.
  return platform === 'macos' && touchPoints > 1 ? 'ios' : platform;
}
