// Push notifications while all pages are closed: the device is registered, a push wakes the service worker, and nothing
// of it remains after logging out.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { notificationSettingsReadyKey } from '#src/core/names/storage-keys.ts';
import { openBrowser } from '../support/open-browser.ts';
import { chooseFromAccountMenu, member, signIn } from '../support/steps.ts';
import { channelStream, writeMessages } from '../support/written-messages.ts';

/**
 * The address of the running program is provided by the global setup of the test run.
 */
const { app } = inject('network');

let browser: Browser;
let context: BrowserContext;

// Both cases share one browser, but each gets a new context, and with it empty storage and no
// service worker.
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  // The permission is granted in advance, since there is nobody to answer the browser's question.
  context = await browser.newContext({ reducedMotion: 'reduce', permissions: ['notifications'] });
});
afterEach(() => context.close());

/** A host program around the page, with a push service of its own. It stores its subscriptions. */
function bringHostPush() {
  // This function is run inside the page, where nothing else from this module exists. It therefore
  // keeps its list in localStorage, which the test can read. Before anything is stored, the list
  // is empty.
  const read = () => JSON.parse(localStorage.getItem('host') ?? '[]') as unknown[];
  const set = async (list: unknown) => localStorage.setItem('host', JSON.stringify(list));
  Object.assign(globalThis, { napp: { push: { get: async () => read(), set } } });
}

/** Simulates the browser's push service, because the real one can't be reached here. */
function bringPushServer() {
  // The subscription is rebuilt from localStorage on each call, so it outlives the page that made
  // it. Without an endpoint the result is null, which is how the Push API reports that there is no
  // subscription.
  const read = () => {
    const endpoint = localStorage.getItem('endpoint');
    if (!endpoint) return null;
    const unsubscribe = async () => {
      localStorage.removeItem('endpoint');
      return true;
    };
    return { endpoint, options: {}, toJSON: () => ({ keys: { p256dh: 'p', auth: 'a' } }), unsubscribe };
  };
  // The methods are replaced on the prototype, because the program gets its push manager from a
  // registration that doesn't exist yet when this runs.
  Object.assign(PushManager.prototype, {
    getSubscription: async () => read(),
    async subscribe() {
      localStorage.setItem('endpoint', 'https://push.example/1');
      return read();
    },
  });
}

/** The databases and settings from which the worker notifies, and the policy as the worker reads it. */
const workerKnowledge = (page: Page) =>
  page.evaluate(async () => {
    const names = (await indexedDB.databases()).map(({ name }) => name);
    // Resolves with the result of one request to one store, or with undefined if there is no such
    // database.
    const read = <Result>(name: string, store: string, ask: (objects: IDBObjectStore) => IDBRequest<Result>) =>
      new Promise<Result | undefined>((resolve) => {
        // Opening the database would create an empty one.
        if (!names.includes(name)) return resolve(undefined);
        const opening = indexedDB.open(name);
        opening.onsuccess = () => {
          const asked = ask(opening.result.transaction(store).objectStore(store));
          asked.onsuccess = () => {
            // A connection left open would hold up the deletion of the database, and logging out
            // has to remove the vault.
            opening.result.close();
            resolve(asked.result);
          };
        };
      });
    const keys = (await read('ostrel-push-state', 'state', (state) => state.getAllKeys())) ?? [];
    // The key and the encrypted policy are in different databases. Both are needed to read it.
    const key = await read<CryptoKey>('ostrel-sw-vault', 'keys', (all) => all.get('dm-config'));
    const sealed = await read<{ value: Uint8Array<ArrayBuffer> }>('ostrel-push-state', 'state', (state) =>
      state.get('dm-config'),
    );
    // The first 12 bytes are the nonce and the rest is the ciphertext. If the key or the sealed
    // value is missing, an empty buffer is decoded instead, so the policy becomes an empty string.
    const policy =
      key && sealed
        ? await crypto.subtle.decrypt(
            { name: 'AES-GCM', iv: sealed.value.subarray(0, 12) },
            key,
            sealed.value.subarray(12),
          )
        : new ArrayBuffer();
    // Keys that start with '#', 'own' or 'seen' are left out of the notes, so what remains can be
    // compared exactly after logging out.
    return {
      hasVault: names.includes('ostrel-sw-vault'),
      notes: keys.filter((each) => !/^(#|own|seen)/.test(each as string)),
      policy: new TextDecoder().decode(policy),
    };
  });

const shownNotifications = (page: Page) =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.getRegistration();
    return ((await registration?.getNotifications()) ?? []).map(({ body, title }) => `${title}: ${body}`);
  });

/** Sends pushes from a page outside the program. A worker that is still being installed receives none. */
async function openPushServer() {
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  let registrationId = '';
  // The listener is added before the domain is enabled, so the first report isn't missed. An
  // update without an activated version keeps the id that was found earlier.
  session.on('ServiceWorker.workerVersionUpdated', ({ versions }) => {
    registrationId = versions.find(({ status }) => status === 'activated')?.registrationId ?? registrationId;
  });
  await session.send('ServiceWorker.enable');
  const shown: string[] = [];
  // The details come as a list of key and value pairs. Events without a title are skipped.
  session.on('BackgroundService.backgroundServiceEventReceived', ({ backgroundServiceEvent: { eventMetadata } }) => {
    const { Title, Body } = Object.fromEntries(eventMetadata.map(({ key, value }) => [key, value]));
    if (Title) shown.push(`${Title}: ${Body}`);
  });
  await session.send('BackgroundService.setRecording', { shouldRecord: true, service: 'notifications' });
  await session.send('BackgroundService.startObserving', { service: 'notifications' });
  return {
    deliver: async (data: object) => {
      // A push needs the id of the registration, which arrives some time after the session has
      // started.
      await expect.poll(() => registrationId).not.toBe('');
      const message = { origin: app, registrationId, data: JSON.stringify(data) };
      await session.send('ServiceWorker.deliverPushMessage', message);
    },
    /** What has been shown so far. Chromium loses a notification if `getNotifications` is called just after that. */
    shown,
  };
}

// The last column names the localStorage entry that shows the registration: the fake host's own
// list in the first case, and an entry written by the program in the second.
test.each([
  ['a host app around the page', 'farid', 'Farid', bringHostPush, 'host'],
  ['the browser', 'yuki', 'Yuki Mori', bringPushServer, 'ostrel:push-last-set:v1'],
] as const)(
  'a device woken by %s shows a notification, but none after its account has logged out',
  async (_, name, displayName, bringPush, registeredAt) => {
    await context.addInitScript(bringPush);
    // A device that hasn't received the account's settings waits for them before it registers for pushes.
    await context.addInitScript(
      (key) => localStorage.setItem(key, '1'),
      notificationSettingsReadyKey(member(name).pubkey),
    );
    const page = await context.newPage();
    await signIn(page, member(name).nsec);
    const { pk } = channelStream('chat');
    // The worker can decide about a message once its policy names the channel. The registration is
    // checked separately, because both have to be in place before the page is closed.
    await expect.poll(async () => (await workerKnowledge(page)).policy, { timeout: 120_000 }).toContain(pk);
    await expect.poll(() => page.evaluate((key) => localStorage.getItem(key), registeredAt)).toContain(pk);
    // With the page closed, the notification can't come from the program's page and has to be the
    // work of the service worker.
    await page.close();

    const { deliver, shown } = await openPushServer();
    const [wrap] = await writeMessages('chat', [{ text: 'The boat is back.', ms: Date.now() }]);
    await deliver(wrap!);
    // The comparison is with a list of one element, so a second notification for the same push
    // would fail as well.
    await expect.poll(() => shown).toEqual([expect.stringMatching(/#Chat: Bob Lindqvist: The boat is back\.$/)]);

    const next = await context.newPage();
    await next.goto(app);
    await chooseFromAccountMenu(next, displayName, 'Log out');
    await next.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).waitFor();
    // Logging out must remove the vault and, of the notes looked at here, leave just the one that
    // says 'disabled'. Without the vault there is no key, so the policy reads as empty.
    expect(await workerKnowledge(next)).toEqual({ hasVault: false, notes: ['disabled'], policy: '' });
    expect(await shownNotifications(next)).toEqual([]);
    const [late] = await writeMessages('chat', [{ text: 'And gone again.', ms: Date.now() }]);
    // The program is left before the push is delivered, so the worker is again on its own.
    await next.goto('about:blank');
    await deliver(late!);
    // The picture has the same origin as the program, so the registration can be asked for its
    // notifications without starting the program again.
    await next.goto(`${app}/logo.svg`);
    // The absence of a notification can't be waited for, so the worker gets a fixed time to show
    // one.
    await next.waitForTimeout(1_000);
    expect(await shownNotifications(next)).toEqual([]);
    // A notification that was shown and closed at once would be missing from the list above, but
    // would still have been recorded here. The one entry is from before the logout.
    expect(shown).toHaveLength(1);
  },
);
