// Pages that the phone asks the app to open, for code that runs early. On other platforms there are none, and no code
// for them is loaded.
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lazyModule } from '#src/core/waves.ts';

type PhoneLaunch = typeof import('#src/shell/launch/phone-launch.ts');

const loadPhoneLaunch = lazyModule('elsewhere', () => import('#src/shell/launch/phone-launch.ts'));

function onPhone(act: (launch: PhoneLaunch) => unknown): void {
  if (isNativePlatform()) loadPhoneLaunch().then(act, () => {}); // The app then opens normally.
}

export const askPhoneEarly = (): void => onPhone(({ askPhone }) => askPhone());
export const signalPhoneReady = (): void => onPhone((launch) => launch.signalPhoneReady());

/** The page that the app was started for. */
export const takeLaunchPath = (): Promise<string | undefined> =>
  loadPhoneLaunch().then(
    (launch) => launch.takeLaunchPath(),
    () => undefined,
  );

export function watchPhoneRequests(open: (path: string) => void): Release {
  let release: Release | undefined;
  let isStopped = false;
  onPhone((launch) => {
    if (!isStopped) release = launch.watchPhoneRequests(open);
  });
  return () => {
    isStopped = true;
    release?.();
  };
}
