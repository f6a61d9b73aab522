import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installPhoneShell, type ScriptedPhoneShell } from '#src/core/native/scripted-phone-shell.ts';

const PEER = '/dm/npub14f8usejl26twx0dhuxjh9cas7keav9vr0v8nvtwtrjqx3vycc76qqh9nsy';

let shell: ScriptedPhoneShell | undefined;
let signals: string[];
beforeEach(() => {
  signals = [];
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16));
});
afterEach(() => {
  shell?.remove();
  sessionStorage.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

interface Wishes {
  /** The link that started the app, and how long the shell takes to report it. */
  readonly link?: string;
  readonly afterMs?: number;
  readonly share?: { subject?: string; text?: string; shortcutId?: string; files?: object[] };
}

/** Simulates a freshly started phone app. `opened` collects the paths that it opens afterwards. */
async function start(platform: 'android' | 'ios', { afterMs = 0, link, share }: Wishes = {}) {
  let waiting = share;
  const state = {
    share: (next: Wishes['share']) => {
      waiting = next;
      shell?.emit('ShareTarget', 'shareReceived', {});
    },
  };
  shell = installPhoneShell(platform, {
    App: { getLaunchUrl: () => new Promise((answer) => setTimeout(answer, afterMs, { url: link })) },
    SarvikPush: { takePendingOpen: () => ({ path: platform === 'ios' ? '/notifications' : undefined }) },
    ShareTarget: {
      peekShare: () => ({ pending: waiting !== undefined, shortcutId: waiting?.shortcutId }),
      checkShare: () => {
        const taken = waiting;
        waiting = undefined;
        return { pending: taken !== undefined, ...taken };
      },
    },
    WebReady: {
      signalReady: () => signals.push('ready'),
      signalDeepLinkNavigated: () => signals.push('navigated'),
    },
  });
  vi.resetModules();
  const launch = await import('./phone-launch.ts');
  const pending = await import('./pending-share.ts');
  const opened: string[] = [];
  const first = launch.takeLaunchPath();
  const release = launch.watchPhoneRequests((path) => opened.push(path));
  await vi.advanceTimersByTimeAsync(4_000);
  return { ...launch, ...pending, ...state, first: await first, opened, release };
}

test.each<[string, 'android' | 'ios', Wishes, string | undefined]>([
  ['a link', 'android', { link: 'ostrel://open/invites' }, '/invites'],
  ['nothing', 'android', {}, undefined],
  ['a tap on a notification', 'ios', {}, '/notifications'],
  ['a share', 'android', { share: { text: 'Hi' } }, '/share'],
  ['a share with a shortcut to a user', 'android', { share: { text: 'Hi', shortcutId: PEER } }, PEER],
  ['a share with an invalid shortcut', 'android', { share: { text: 'Hi', shortcutId: '/settings' } }, '/share'],
])('takeLaunchPath after a start by %s', async (_, platform, wishes, path) => {
  const { first, opened, takeLaunchPath, signalPhoneReady } = await start(platform, wishes);
  expect([first, opened]).toEqual([path, []]);
  // Returning to the start page later must not navigate again.
  expect(await takeLaunchPath()).toBeUndefined();
  await signalPhoneReady();
  await vi.advanceTimersByTimeAsync(100);
  expect(signals).toEqual(platform === 'android' ? ['ready'] : []);
});

test('a launch link is not opened again when the page reloads for another account', async () => {
  const link = 'ostrel://open/invites';
  expect((await start('android', { link })).first).toBe('/invites');
  shell?.remove();
  expect((await start('android', { link })).first).toBeUndefined();
});

test('a launch link that the phone reports late is opened from the current page', async () => {
  const { first, opened } = await start('android', { link: 'ostrel://open/invites', afterMs: 5_000 });
  expect([first, opened]).toEqual([undefined, []]);
  await vi.advanceTimersByTimeAsync(1_500);
  expect([opened, signals]).toEqual([['/invites'], ['navigated']]);
});

test('links and shares are opened while the app is running', async () => {
  const { opened, release, share, takePendingShare, unroutedShare } = await start('android');
  shell?.emit('App', 'appUrlOpen', { url: 'ostrel://open/dm' });
  shell?.emit('App', 'appUrlOpen', { url: 'https://other.example/dm' });
  vi.stubGlobal('fetch', async (path: string) =>
    path === '/gone'
      ? new Response('', { status: 404 })
      : new Response('bytes', { headers: { 'Content-Type': 'a/b' } }),
  );
  const files = ['/photo', '/gone'].map((path) => ({ path, name: `${path}.jpg`, type: 'image/jpeg' }));
  share({ subject: 'Roof', text: 'The Roof is tight', files });
  await vi.advanceTimersByTimeAsync(100);
  expect(unroutedShare()).toMatchObject({ text: 'The Roof is tight', files: [{ name: '/photo.jpg' }] });
  share({ subject: 'Roof', text: 'It is tight', shortcutId: PEER });
  await vi.advanceTimersByTimeAsync(100);
  expect(takePendingShare(PEER)).toMatchObject({ text: 'Roof\nIt is tight', files: [] });
  // The shell waits for this signal after every request.
  expect([opened, signals.length]).toEqual([['/dm', '/share', PEER], 4]);

  release();
  shell?.emit('App', 'appUrlOpen', { url: 'ostrel://open/dm' });
  expect(opened).toHaveLength(3);
});

test('an old unsent share does not replace a new one that is still loading', async () => {
  const { setPendingShare, share, unroutedShare } = await start('android');
  setPendingShare({ text: 'Of yesterday', files: [] });
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  share({ files: [{ path: '/film', name: 'film.mp4', type: 'video/mp4' }] });
  await vi.advanceTimersByTimeAsync(100);
  expect(unroutedShare()).toBeUndefined();
});
