// The service worker of the web build. Its features are in separate modules, which are connected to the browser's
// events here.
import type { Notifier } from './notify/worker/notifier.worker.ts';
import { openNotification } from './notify/worker/open-notification.ts';
import { answerRequest, type Build, isAnyBuildKept, keepBuild } from './boot/kept-build.ts';
import { answerShare } from './shell/launch/share-inbox.ts';

declare const self: ServiceWorkerGlobalScope & { notifier?: Notifier };

/** The page adds it to the URL of this script. */
const language = new URL(self.location.href).searchParams.get('language');
const ownTexts = __BUILD__.texts.filter((path) => path.startsWith(`/assets/texts-${language}-`));
const BUILD: Build = { ...__BUILD__, parts: [...__BUILD__.parts, ...ownTexts] };

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));
self.addEventListener('fetch', (event) => {
  const answer = answerShare(event.request) ?? answerRequest(event.request, BUILD, (work) => event.waitUntil(work));
  if (answer) event.respondWith(answer);
});

self.addEventListener('push', (event) => {
  const scope = { registration: self.registration, openPages };
  event.waitUntil(loadNotifier().takePush(event.data?.text() ?? '', scope));
});
self.addEventListener('notificationclick', (event) => {
  const windows = { openPages, openWindow: (path: string) => self.clients.openWindow(path) };
  event.waitUntil(openNotification(event.notification, windows));
});
self.addEventListener('pushsubscriptionchange', (event) => {
  const notifyPages = async () => {
    for (const page of await openPages()) page.postMessage({ type: 'sarvik-push-changed' });
  };
  event.waitUntil(notifyPages());
});

async function install(): Promise<void> {
  // Browsers only allow a worker to load scripts that it has loaded during its installation.
  loadNotifier();
  try {
    await keepBuild(BUILD);
  } catch (error) {
    // If there is a complete build, it stays active, and the browser tries again later. Otherwise a worker without
    // files is better than none.
    if (await isAnyBuildKept()) throw error;
  }
  // Open pages can still load the files of their own build.
  await self.skipWaiting();
}

const openPages = () => self.clients.matchAll({ type: 'window', includeUncontrolled: true });

function loadNotifier(): Notifier {
  if (!self.notifier) self.importScripts('/notifier.js');
  return self.notifier!;
}
