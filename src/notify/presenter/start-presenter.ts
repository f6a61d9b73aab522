// Notifies the user of messages while the app is open: with a system notification, a sound, and a dot on the tab's
// icon. What happens with each message is decided in judge-candidate.ts.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { BoundedSet } from '#src/core/bounded-set.ts';
import { nowMs, sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { requestDesktopAttention } from '#src/core/desktop/desktop-window.ts';
import { notificationSoundLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { isPageInUse, isRoomActive } from '#src/core/wire/active-rooms.ts';
import {
  onNotifyCandidates,
  passesNotifyCandidateFilter,
  type NotifyCandidate,
} from '#src/core/wire/notify-candidates.ts';
import { watchAccountExit } from '#src/accounts/login/account-exit.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { foregroundNotificationsEnabled } from '../foreground/foreground-intent.ts';
import {
  loadNotificationSound,
  type NotificationSoundSetting,
  playNotificationSound,
} from '../sounds/notification-sound.ts';
import { buildNotification, notificationLine, type NotificationContent } from '../text/notification-text.ts';
import { correctNotification, keepLines, markOf } from '../text/room-lines.ts';
import { answerWorker } from './answer-worker.ts';
import { clearFaviconBadge, setFaviconBadge } from './favicon-badge.ts';
import { isOnScreen, judgeCandidate, type NotifyVerdict, type Surroundings } from './judge-candidate.ts';
import type { PresenterMemory } from './presenter-memory.ts';
import {
  correctWorkerNotifications,
  inTurn,
  isAlreadyShown,
  isPushInactive,
  linesOnScreen,
  noteShown,
  presentNotification,
} from './show-notification.ts';
import { stillIcon } from './still-icon.ts';
import { wordCandidate, type Wording, type WordSources } from './word-candidate.ts';

const MAX_IDS = 512;
const MAX_WAITING = 256;
const DESKTOP_TAG_LENGTH = 32;
/** Within this time, this tab learns what was read in another one. */
const ELSEWHERE_MS = 750;
/** By then all tabs have received the message. */
const RUNG_MS = 10_000;
/** Enough for the hundreds of messages that arrive when a device wakes up. */
const TURN_PATIENCE_MS = 10_000;

/** The app's current state. */
export interface PresenterHost extends WordSources {
  readonly around: Omit<Surroundings, 'startSecs' | 'nowMs' | 'isBlocked' | 'isRoomActive' | 'pastOf'>;
  readonly navigate: (path: string) => void;
}

/** Runs until released. `host` is called for each message. */
export function startPresenter(memory: PresenterMemory, host: () => PresenterHost): Release {
  const { answered, outcomes } = memory;
  const handedOver = new BoundedSet<string>(MAX_IDS);
  const seenWraps = new BoundedSet<string>(MAX_IDS);
  const waiting = new Map<string, ReturnType<typeof setTimeout>>();
  let isStopped = false;
  const end = () => {
    isStopped = true;
  };

  const receive = (candidates: readonly NotifyCandidate[]) => {
    if (isStopped) return;
    // Only determined for messages that notify, because the browser takes time to answer.
    let isShown: boolean | undefined;
    let sound: NotificationSoundSetting | undefined;
    let inactive: Promise<boolean> | undefined;
    const isAlone = () => (inactive ??= isPushInactive());
    for (const candidate of candidates) {
      if (candidate.wrapId) seenWraps.add(candidate.wrapId);
      if (candidate.edited || candidate.deletes) void correct(candidate).catch(() => {}); // Retried with the next one.
      if (candidate.deletes || (candidate.edited && memory.wasNotified(candidate))) {
        outcomes.record(candidate, candidate.roomKey, 'suppressed');
        continue;
      }
      const { around } = host();
      const atMs = nowMs();
      const verdict = judgeCandidate(candidate, {
        ...around,
        isKnownConversation: (key) => answered.has(key) || around.isKnownConversation(key),
        startSecs: memory.startSecs,
        nowMs: atMs,
        isBlocked: isUserBlocked,
        isRoomActive,
        pastOf: memory.pastOf,
      });
      if (verdict.isStranger) void answered.refresh();
      if (verdict.type === 'later') judgeLater(candidate, verdict.delayMs);
      if (verdict.type !== 'notify') {
        // While the page isn't in use, the worker waits for the message's date as well, and then notifies.
        const isLeftToWorker = verdict.type === 'later' && !isPageInUse();
        if (!isLeftToWorker) outcomes.record(candidate, verdict.roomKey, 'suppressed');
        continue;
      }
      memory.noteNotified(candidate, verdict, atMs);
      if (verdict.marksIcon) setFaviconBadge();
      if (verdict.rings && (sound ??= loadNotificationSound()).enabled) {
        ring(candidate, verdict, sound).catch(() => {}); // The page is closing.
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

  /**
   * Only one tab plays the sound for a message. Messages that arrive together cause one sound, because the sound has
   * its own pause.
   */
  const ring = async (candidate: NotifyCandidate, verdict: NotifyVerdict, settings: NotificationSoundSetting) => {
    if (document.hidden) await sleep(ELSEWHERE_MS);
    await ifTabLockIsFree(notificationSoundLock(candidate.eventId), async () => {
      if (isSettled(candidate, verdict)) return;
      playNotificationSound({ settings });
      await sleep(RUNG_MS);
    });
  };

  const show = async (candidate: NotifyCandidate, verdict: NotifyVerdict, isAlone: () => Promise<boolean>) => {
    const isHandedOver = () => candidate.wrapId !== undefined && handedOver.has(candidate.wrapId);
    const isClaimed = () => outcomes.isClaimed(candidate, verdict.roomKey);
    const isOurs = isHandedOver() || (isPageInUse() && candidate.eventId !== '') || (await isAlone());
    if (!isOurs || isClaimed()) return;
    // Names take a moment to load. Notifications of a room are shown one after another, so that the newest line comes
    // last.
    const wording = wordCandidate(candidate, verdict, host());
    const elsewhere = document.hidden ? sleep(ELSEWHERE_MS) : undefined;
    const patience = sleep(TURN_PATIENCE_MS);
    const showOnce = async (words: Wording) => {
      // The worker notes each wrap that it has handed over, often before the page knows what is in it.
      const isShown = await isAlreadyShown(isHandedOver() ? { ...candidate, wrapId: '' } : candidate);
      if (isSettled(candidate, verdict)) return outcomes.record(candidate, verdict.roomKey, 'suppressed');
      // Even if another tab has shown it, because this one may show the next message.
      noteLine(candidate, verdict, words);
      if (isShown) return;
      const shown = await showWords(candidate, verdict, words, {
        allowActivePush: () => isHandedOver() || isPageInUse(),
        shouldAbort: () => isStopped || isClaimed(),
        onPresenting: () => outcomes.record(candidate, verdict.roomKey, 'presenting'),
      });
      if (shown === null) return outcomes.giveUp(candidate, verdict.roomKey);
      outcomes.record(candidate, verdict.roomKey, 'presented');
      if (shown) followPageNotification(shown, verdict);
      await noteShown(candidate);
    };
    await runSerialByKey(`notify ${verdict.roomKey}`, async () => {
      const [words] = await Promise.all([wording, elsewhere]);
      await inTurn(patience, () => showOnce(words));
    }).catch((error: unknown) => {
      outcomes.giveUp(candidate, verdict.roomKey);
      console.warn('[notify]', error);
    });
  };

  /** Updates notifications whose message was edited or deleted by its author. */
  const correct = async (correction: NotifyCandidate) => {
    const { content = '', deletes, path, roomKey } = correction;
    const patience = sleep(TURN_PATIENCE_MS);
    // The notification to correct may just be about to appear.
    await isPushInactive();
    await runSerialByKey(`notify ${roomKey}`, async () => {
      const isGone = deletes || host().around.isMutedText?.(content);
      const words = isGone ? undefined : await wordCandidate(correction, { path, isRequest: false }, host());
      const text = words?.type === 'message' ? notificationLine(words.data) : undefined;
      await inTurn(patience, async () => {
        if (isStopped) return;
        const corrected = memory.correct(correction, text);
        if (corrected) {
          const show = (title: string, options: NotificationOptions) =>
            followPageNotification(new Notification(title, options), { path, roomKey });
          await correctNotification(corrected, correction, text, show);
        }
        await correctWorkerNotifications(tagOf(roomKey), correction, text);
      });
    });
  };

  /** Whether the user has opened the room, read it elsewhere or left the account while the text was being prepared. */
  const isSettled = (candidate: NotifyCandidate, { readKey, roomKey }: NotifyVerdict): boolean => {
    if (isStopped) return true;
    const { getLastRead, self } = host().around;
    const isRead = readKey !== '' && getLastRead(readKey) >= candidate.createdAt;
    return isRead || candidate.author === self || isOnScreen(candidate, roomKey, isRoomActive);
  };

  const noteLine = (candidate: NotifyCandidate, verdict: NotifyVerdict, words: Wording) => {
    if (words.type !== 'message') return;
    const { createdAt, ms: sentMs = createdAt * 1000 } = candidate;
    memory.addLine(verdict, { text: notificationLine(words.data), mark: markOf(candidate), sentMs });
  };

  const showWords = async (
    candidate: NotifyCandidate,
    verdict: NotifyVerdict,
    words: Wording,
    controls: Parameters<typeof presentNotification>[2],
  ) => {
    const { path, readKey, roomKey } = verdict;
    const tag = tagOf(verdict.tag);
    const readSecs = readKey ? host().around.getLastRead(readKey) : 0;
    const kept = words.type === 'message' && keepLines(memory.linesOf(verdict, await linesOnScreen(tag), readSecs));
    const content: NotificationContent =
      words.type === 'message' ? buildNotification(words.data, kept ? kept.lines : []) : words.content;
    const { badge, body, title } = content;
    const icon = isDesktopShell() ? await stillIcon(content.icon) : content.icon;
    const newestSecs = memory.pastOf(roomKey)?.lastSecs ?? candidate.createdAt;
    const data = { url: path || '/', ...kept, roomKey, newestMs: newestSecs * 1000 };
    return presentNotification(title, { body, badge, data, silent: true, tag, ...(icon && { icon }) }, controls);
  };

  /** Only for notifications shown by the page; the service worker handles its own. */
  const followPageNotification = (shown: Notification, { path, roomKey }: Pick<NotifyVerdict, 'path' | 'roomKey'>) => {
    memory.noteShown(roomKey, shown);
    shown.onclick = () => {
      window.focus();
      if (path) host().navigate(path);
      shown.close();
    };
    shown.onclose = () => memory.noteClosed(roomKey, shown);
    shown.onerror = () => console.warn('[notify] OS refused the notification', { roomKey, title: shown.title });
    if (isDesktopShell()) requestDesktopAttention();
  };

  void answered.refresh();
  const releases = [
    end,
    // The page continues for a moment after the account is left, and another person may use this device next.
    watchAccountExit({ pubkey: host().around.self, fence: end, reload: () => {} }),
    watchFavicon(),
    answerWorker({ outcomes, handedOver, seenWraps }),
    onNotifyCandidates(receive),
    () => waiting.forEach((timer) => clearTimeout(timer)),
  ];
  return () => releases.forEach((release) => release());
}

/** A newer notification of a room replaces the older one. Desktops only accept short tags. */
const tagOf = (roomKey: string): string =>
  isDesktopShell()
    ? bytesToHex(sha256(utf8ToBytes(roomKey || 'sarvik'))).slice(0, DESKTOP_TAG_LENGTH)
    : roomKey || 'sarvik';

function watchFavicon(): Release {
  const clearIfVisible = () => {
    if (isPageInUse()) clearFaviconBadge();
  };
  document.addEventListener('visibilitychange', clearIfVisible);
  window.addEventListener('focus', clearIfVisible);
  return () => {
    document.removeEventListener('visibilitychange', clearIfVisible);
    window.removeEventListener('focus', clearIfVisible);
    clearFaviconBadge();
  };
}
