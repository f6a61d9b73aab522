// The service worker of the web build. What it does stands in modules of its own; here they meet the browser's events.
import type { Notifier } from './notify/worker/notifier.worker.ts';
import { openNotification } from './notify/worker/open-notification.ts';
import { answerRequest, type Build, isAnyBuildKept, keepBuild } from './boot/kept-build.ts';
import { answerShare } from './shell/launch/share-inbox.ts';

declare const self: ServiceWorkerGlobalScope & { notifier?: Notifier };

/** The page names it in the address of this script. */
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
  const tellPages = async () => {
    for (const page of await openPages()) page.postMessage({ type: 'sarvik-push-changed' });
  };
  event.waitUntil(tellPages());
});

async function install(): Promise<void> {
  // Browsers keep the scripts that a worker loads while it is installed, and give it no others later.
  loadNotifier();
  try {
    await keepBuild(BUILD);
  } catch (error) {
    // The build that is whole stays in charge, and the browser tries again. Where there is none, a worker without files
    // is better than no worker.
    if (await isAnyBuildKept()) throw error;
  }
  // Open pages find the parts of their own build as before.
  await self.skipWaiting();
}

const openPages = () => self.clients.matchAll({ type: 'window', includeUncontrolled: true });

function loadNotifier(): Notifier {
  if (!self.notifier) self.importScripts('/notifier.js');
  return self.notifier!;
}
