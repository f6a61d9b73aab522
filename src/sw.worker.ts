// The service worker of the web build. What it does stands in modules of its own; here they meet the browser's events.
import { answerRequest, isAnyBuildKept, keepBuild } from './shell/boot/kept-build.ts';

declare const self: ServiceWorkerGlobalScope;

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));
self.addEventListener('fetch', (event) => {
  const answer = answerRequest(event.request, __BUILD__, (work) => event.waitUntil(work));
  if (answer) event.respondWith(answer);
});

async function install(): Promise<void> {
  try {
    await keepBuild(__BUILD__);
  } catch (error) {
    // The build that is whole stays in charge, and the browser tries again. Where there is none, a worker without files
    // is better than no worker.
    if (await isAnyBuildKept()) throw error;
  }
  // Open pages find the parts of their own build as before.
  await self.skipWaiting();
}
