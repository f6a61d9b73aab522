// Tells the person of messages while the program is open: with a notification of the system, a sound, and a dot on the
// tab's icon. What happens with each message is decided in judge-candidate.ts.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { BoundedSet } from '#src/core/bounded-set.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { requestDesktopAttention } from '#src/core/desktop/desktop-window.ts';
import { isPageInUse, isRoomActive } from '#src/core/wire/active-rooms.ts';
import {
  onNotifyCandidates,
  passesNotifyCandidateFilter,
  type NotifyCandidate,
} from '#src/core/wire/notify-candidates.ts';
import { runSerialByKey } from '#src/community/sync/control/run-serial-by-key.ts';
import { foregroundNotificationsEnabled } from '../foreground/foreground-intent.ts';
import {
  loadNotificationSound,
  type NotificationSoundSetting,
  playNotificationSound,
} from '../sounds/notification-sound.ts';
import { buildNotification, notificationLine, type NotificationContent } from '../text/notification-text.ts';
import { answerWorker } from './answer-worker.ts';
import { clearFaviconBadge, setFaviconBadge } from './favicon-badge.ts';
import { isOnScreen, judgeCandidate, type Surroundings, type Told } from './judge-candidate.ts';
import type { PresenterMemory } from './presenter-memory.ts';
import { isPushInactive, presentNotification } from './show-notification.ts';
import { stillIcon } from './still-icon.ts';
import { wordCandidate, type Wording, type WordSources } from './word-candidate.ts';

const MAX_IDS = 512;
const MAX_WAITING = 256;
const DESKTOP_TAG_LENGTH = 32;

/** What the program knows at this moment. */
export interface PresenterHost extends WordSources {
  readonly around: Omit<Surroundings, 'startSecs' | 'nowMs' | 'isRoomActive' | 'pastOf'>;
  readonly navigate: (path: string) => void;
}

/** Runs until it is released. `host` is asked anew for each message. */
export function startPresenter(memory: PresenterMemory, host: () => PresenterHost): Release {
  const { answered, outcomes } = memory;
  const handedOver = new BoundedSet<string>(MAX_IDS);
  const seenWraps = new BoundedSet<string>(MAX_IDS);
  const waiting = new Map<string, ReturnType<typeof setTimeout>>();

  const receive = (candidates: readonly NotifyCandidate[]) => {
    // Asked only for what is worth a notification: the browser takes its time to answer.
    let isShown: boolean | undefined;
    let sound: NotificationSoundSetting | undefined;
    let hasRung = false;
    let inactive: Promise<boolean> | undefined;
    const isAlone = () => (inactive ??= isPushInactive());
    for (const candidate of candidates) {
      if (candidate.wrapId) seenWraps.add(candidate.wrapId);
      const { around } = host();
      const atMs = nowMs();
      const verdict = judgeCandidate(candidate, {
        ...around,
        isKnownConversation: (key) => answered.has(key) || around.isKnownConversation(key),
        startSecs: memory.startSecs,
        nowMs: atMs,
        isRoomActive,
        pastOf: memory.pastOf,
      });
      if (verdict.isStranger) void answered.refresh();
      if (verdict.type === 'later') judgeLater(candidate, verdict.delayMs);
      if (verdict.type !== 'notify') {
        outcomes.record(candidate, verdict.roomKey, 'suppressed');
        continue;
      }
      memory.noteTold(candidate, verdict, atMs);
      if (verdict.marksIcon) setFaviconBadge();
      if (verdict.rings && !hasRung && (sound ??= loadNotificationSound()).enabled) {
        playNotificationSound({ settings: sound });
        hasRung = true;
      }
      if ((isShown ??= foregroundNotificationsEnabled())) void show(candidate, verdict, isAlone);
    }
  };

  const judgeLater = (candidate: NotifyCandidate, delayMs: number) => {
    const id = candidate.eventId || candidate.wrapId;
    if (!id || waiting.has(id) || waiting.size >= MAX_WAITING) return;
    const judgeAgain = () => {
      waiting.delete(id);
      if (passesNotifyCandidateFilter(candidate)) receive([candidate]);
    };
    waiting.set(id, setTimeout(judgeAgain, delayMs));
  };

  const show = async (candidate: NotifyCandidate, told: Told, isAlone: () => Promise<boolean>) => {
    const isHandedOver = () => candidate.wrapId !== undefined && handedOver.has(candidate.wrapId);
    const isClaimed = () => outcomes.isClaimed(candidate, told.roomKey);
    const isOurs = isHandedOver() || (isPageInUse() && candidate.eventId !== '') || (await isAlone());
    if (!isOurs || isClaimed()) return;
    // Names take a moment, and the newest line comes last.
    const wording = wordCandidate(candidate, told, host());
    await runSerialByKey(`notify ${told.roomKey}`, async () => {
      const words = await wording;
      if (isSettled(candidate, told)) return outcomes.record(candidate, told.roomKey, 'suppressed');
      const shown = await showWords(candidate, told, words, {
        allowActivePush: () => isHandedOver() || isPageInUse(),
        shouldAbort: isClaimed,
        onPresenting: () => outcomes.record(candidate, told.roomKey, 'presenting'),
      });
      if (shown === null) return outcomes.giveUp(candidate, told.roomKey);
      outcomes.record(candidate, told.roomKey, 'presented');
      if (shown) followPageNotification(shown, told);
    }).catch((error: unknown) => {
      outcomes.giveUp(candidate, told.roomKey);
      console.warn('[notify]', error);
    });
  };

  /** The person has come to the room, or has read it elsewhere, while the words were being found. */
  const isSettled = (candidate: NotifyCandidate, { readKey, roomKey }: Told): boolean => {
    const { getLastRead, self } = host().around;
    const isRead = readKey !== '' && getLastRead(readKey) >= candidate.createdAt;
    return isRead || candidate.author === self || isOnScreen(candidate, roomKey, isRoomActive);
  };

  const showWords = async (
    { createdAt, ms = createdAt * 1000 }: NotifyCandidate,
    { path, roomKey }: Told,
    words: Wording,
    controls: Parameters<typeof presentNotification>[2],
  ) => {
    const lines = words.type === 'message' ? memory.addLine(roomKey, notificationLine(words.data), ms) : undefined;
    const content: NotificationContent =
      words.type === 'message' ? buildNotification(words.data, lines ?? []) : words.content;
    const { badge, body, title } = content;
    const icon = isDesktopShell() ? await stillIcon(content.icon) : content.icon;
    const newestSecs = memory.pastOf(roomKey)?.lastSecs ?? createdAt;
    const data = { url: path || '/', ...(lines && { lines }), roomKey, newestMs: newestSecs * 1000 };
    return presentNotification(
      title,
      { body, badge, data, silent: true, tag: tagOf(roomKey), ...(icon && { icon }) },
      controls,
    );
  };

  /** Those of the service worker are its own to answer. */
  const followPageNotification = (shown: Notification, { path, roomKey }: Told) => {
    memory.noteShown(roomKey, shown);
    shown.onclick = () => {
      window.focus();
      if (path) host().navigate(path);
      shown.close();
    };
    shown.onerror = () => console.warn('[notify] OS refused the notification', { roomKey, title: shown.title });
    if (isDesktopShell()) requestDesktopAttention();
  };

  void answered.refresh();
  const releases = [
    watchFavicon(),
    answerWorker({ outcomes, handedOver, seenWraps }),
    onNotifyCandidates(receive),
    () => waiting.forEach((timer) => clearTimeout(timer)),
  ];
  return () => releases.forEach((release) => release());
}

/** A later notification of the same room takes the place of the earlier. Desktops take only short names. */
const tagOf = (roomKey: string): string =>
  isDesktopShell()
    ? bytesToHex(sha256(utf8ToBytes(roomKey || 'sarvik'))).slice(0, DESKTOP_TAG_LENGTH)
    : roomKey || 'sarvik';

function watchFavicon(): Release {
  const look = () => {
    if (isPageInUse()) clearFaviconBadge();
  };
  document.addEventListener('visibilitychange', look);
  window.addEventListener('focus', look);
  return () => {
    document.removeEventListener('visibilitychange', look);
    window.removeEventListener('focus', look);
    clearFaviconBadge();
  };
}
