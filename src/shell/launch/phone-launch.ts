// Handles what the phone asks the app to open: links, tapped notifications, launcher shortcuts and shares from other
// apps. The request that started the app determines its first page; later ones navigate there.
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

/** How long the first page waits for the shell's answers. */
const MAX_LINK_WAIT_MS = 4_000;
const MAX_SHARE_WAIT_MS = 3_000;
const SHARE_PAGE = '/share';
const NOTHING_SHARED: ReceivedShare = { subject: '', text: '', files: [], shortcutId: undefined };

let launch: Promise<Path> | undefined;
let openLater: OpenPath | undefined;
/** A path that arrived before anything was listening. */
let missed: Path;

/** The path for which the app was started. The phone is only asked once. */
export function askPhone(): Promise<Path> {
  launch ??= Promise.all([
    inTime(askLaunchLink(), MAX_LINK_WAIT_MS),
    isAndroid() ? inTime(receiveShare(), MAX_SHARE_WAIT_MS) : undefined,
  ]).then(([path, sharePath]) => path ?? sharePath);
  return launch;
}

/** For the first page. Further calls return `undefined`. */
export async function takeLaunchPath(): Promise<Path> {
  const path = await askPhone();
  launch = Promise.resolve(undefined);
  return path;
}

/** Call this when the first page is rendered or its path is known. */
export const signalPhoneReady = async (): Promise<void> => {
  await askPhone();
  signalAndroidReady();
};

/** Calls back with each path that the phone asks to open while the app is running. */
export function watchPhoneRequests(openPath: OpenPath): Release {
  const open = (path: Path) => {
    if (path) openPath(path);
    // The shell waits for this signal even if there was nothing to open.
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

/** If the answer arrives too late for the first page, the app navigates there afterwards. */
async function inTime(asked: Promise<Path>, maxMs: number): Promise<Path> {
  let isLate = false;
  const answer = asked.catch(() => undefined); // If the shell fails, there is nothing to open.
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
  // The shell reports the same link again after a reload, for instance when switching accounts.
  if (sessionStorage.getItem(LAUNCH_LINK_TAKEN_KEY)) return undefined;
  sessionStorage.setItem(LAUNCH_LINK_TAKEN_KEY, '1');
  const [link, tapped] = await Promise.allSettled([getLaunchUrl(), takePendingIosOpen()]);
  const path = link.status === 'fulfilled' ? parseDeepLink(link.value) : undefined;
  return path ?? (tapped.status === 'fulfilled' ? (tapped.value ?? undefined) : undefined);
}

/** Returns the path for content that is waiting in the shell. Its files follow later. */
async function receiveShare(): Promise<Path> {
  const { pending, shortcutId } = await peekReceivedShare();
  if (!pending) return undefined;
  // Removes older content that was never sent, so that it isn't shown until the new files have arrived.
  clearPendingShare();
  const target = routeOf(shortcutId);
  void keepShare();
  return target ?? SHARE_PAGE;
}

async function keepShare(): Promise<void> {
  // After a failure, an empty share is stored, so that a waiting page can say that there is nothing.
  const share = await takeReceivedShare().catch(() => NOTHING_SHARED);
  if (!share) return;
  const { files, shortcutId, subject, text } = share;
  setPendingShare({ text: joinSharedTexts({ title: subject, text }), files }, routeOf(shortcutId));
}

const routeOf = (shortcutId: string | undefined): Path => (shortcutId && shortcutTargetRoute(shortcutId)) || undefined;
