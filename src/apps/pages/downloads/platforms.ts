import type { ReleaseOs } from '#src/shell/updates/app-releases.ts';
import { AndroidMark, AppleMark, LinuxMark, WindowsMark } from './platform-marks.tsx';

/** In the order of the platform picker. */
export const PLATFORMS = [
  { os: 'linux', name: 'Linux', short: 'Linux', Mark: LinuxMark },
  { os: 'windows', name: 'Windows', short: 'Windows', Mark: WindowsMark },
  { os: 'macos', name: 'macOS', short: 'macOS', Mark: AppleMark },
  { os: 'android', name: 'Android', short: 'Android', Mark: AndroidMark },
  { os: 'ios', name: 'iPhone & iPad', short: 'iPhone', Mark: AppleMark },
] as const;

export const platformOf = (os: ReleaseOs | undefined) => PLATFORMS.find((platform) => platform.os === os);
