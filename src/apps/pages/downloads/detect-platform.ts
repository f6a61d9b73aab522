import type { ReleaseOs } from '#src/shell/updates/app-releases.ts';

/** The first match wins, because Android's user agents also contain "Linux". */
const AGENTS: readonly (readonly [RegExp, ReleaseOs])[] = [
  [/android/i, 'android'],
  [/iphone|ipad|ipod/i, 'ios'],
  [/macintosh|mac os x/i, 'macos'],
  [/windows|win32|win64/i, 'windows'],
  [/cros|linux|x11/i, 'linux'],
];

/** Based on the browser's user agent. */
export function detectPlatform(userAgent: string, touchPoints = 0): ReleaseOs | undefined {
  const platform = AGENTS.find(([form]) => form.test(userAgent))?.[1];
  // iPads identify as Macintosh, but no Mac has a touch screen.
  return platform === 'macos' && touchPoints > 1 ? 'ios' : platform;
}
