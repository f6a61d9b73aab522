// What a phone wants the program to open: links, taps on notifications, launcher shortcuts, shares of other apps. What has
// started the program is its first page; whatever comes later leads there from any other.
import { sleep } from '#src/core/clock.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { LAUNCH_LINK_TAKEN_KEY } from '#src/core/names/storage-keys.ts';
import { getLaunchUrl, onAppUrlOpen, signalAndroidReady, signalDeepLinkNavigated } from '#src/core/native/app-links.ts';
import { onIosPushOpened, takePendingIosOpen } from '#src/core/native/ios-push.ts';
import {
  onShareReceived,
  peekReceivedShare,
  takeReceivedShare,
  type ReceivedShare,
} from '#src/core/native/received-share.ts';
import { shortcutTargetRoute } from '../routes/route-functions.ts';
import { parseDeepLink } from './parse-deep-link.ts';
import { clearPendingShare, joinSharedTexts, setPendingShare } from './pending-share.ts';

type OpenPath = (path: string) => void;
type Path = string | undefined;

/** The first page waits no longer for the shell's answers. */
const MAX_LINK_WAIT_MS = 4_000;
const MAX_SHARE_WAIT_MS = 3_000;
const SHARE_PAGE = '/share';
const NOTHING_SHARED: ReceivedShare = { subject: '', text: '', files: [], shortcutId: undefined };

let launch: Promise<Path> | undefined;
let openLater: OpenPath | undefined;
/** What came when nobody listened yet. */
let missed: Path;

/** Which page the program was started for. The phone is asked once. */
export function askPhone(): Promise<Path> {
  launch ??= Promise.all([
    inTime(askLaunchLink(), MAX_LINK_WAIT_MS),
    isAndroid() ? inTime(receiveShare(), MAX_SHARE_WAIT_MS) : undefined,
  ]).then(([path, sharePath]) => path ?? sharePath);
  return launch;
}

/** For the first page: the next one that asks is told of nothing. */
export async function takeLaunchPath(): Promise<Path> {
  const path = await askPhone();
  launch = Promise.resolve(undefined);
  return path;
}

/** The first page is drawn, or knows at least which one it will be. */
export const tellPhoneReady = async (): Promise<void> => {
  await askPhone();
  signalAndroidReady();
};

/** Calls back with each page that the phone asks for while the program runs. */
export function watchPhoneRequests(openPath: OpenPath): Release {
  const open = (path: Path) => {
    if (path) openPath(path);
    // The shell waits, whether or not there was something to open.
    signalDeepLinkNavigated();
  };
  openLater = open;
  if (missed) open(missed);
  missed = undefined;
  const releases = [
    onAppUrlOpen((url) => open(parseDeepLink(url))),
    onIosPushOpened(open),
    onShareReceived(() => void receiveShare().then(open, () => open(undefined))),
  ];
  return () => {
    openLater = undefined;
    releases.forEach((release) => release());
  };
}

/** What comes too late for the first page is opened from there. */
async function inTime(asked: Promise<Path>, maxMs: number): Promise<Path> {
  let isLate = false;
  const answer = asked.catch(() => undefined); // A shell that can't say wants nothing.
  void answer.then((path) => {
    if (!isLate || !path) return;
    if (openLater) openLater(path);
    else missed = path;
  });
  const tooLate = sleep(maxMs).then(() => {
    isLate = true;
    return undefined;
  });
  return Promise.race([answer, tooLate]);
}

async function askLaunchLink(): Promise<Path> {
  // The shell names the same link again when the page loads anew, such as for the next account.
  if (sessionStorage.getItem(LAUNCH_LINK_TAKEN_KEY)) return undefined;
  sessionStorage.setItem(LAUNCH_LINK_TAKEN_KEY, '1');
  const [link, tapped] = await Promise.allSettled([getLaunchUrl(), takePendingIosOpen()]);
  const path = link.status === 'fulfilled' ? parseDeepLink(link.value) : undefined;
  return path ?? (tapped.status === 'fulfilled' ? (tapped.value ?? undefined) : undefined);
}

/** Where a share leads that waits in the shell. Its files follow. */
async function receiveShare(): Promise<Path> {
  const { pending, shortcutId } = await peekReceivedShare();
  if (!pending) return undefined;
  // Something that was never sent must not stand there until the files have come.
  clearPendingShare();
  const target = routeOf(shortcutId);
  void keepShare();
  return target ?? SHARE_PAGE;
}

async function keepShare(): Promise<void> {
  // A page may wait for it, and then says that there is nothing.
  const share = await takeReceivedShare().catch(() => NOTHING_SHARED);
  if (!share) return;
  const { files, shortcutId, subject, text } = share;
  setPendingShare({ text: joinSharedTexts({ title: subject, text }), files }, routeOf(shortcutId));
}

const routeOf = (shortcutId: string | undefined): Path => (shortcutId && shortcutTargetRoute(shortcutId)) || undefined;
