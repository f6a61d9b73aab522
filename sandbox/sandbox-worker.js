// Each mini-app has its own subdomain of the sandbox domain, and the app around the frame has its files. This script
// brings the files into the frame. It runs in three places:
//
//   the first page   waits until the app has the files, then opens the mini-app; or clears its storage after a logout
//   the worker       receives the requests for the mini-app's files, and passes them to the frame's pages
//   each page        passes them on to the surrounding app
const SCRIPT = '/sandbox-worker.js';
/** Mini-apps can only load files from their own archive. */
const POLICY =
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' 'wasm-unsafe-eval' data: blob:; base-uri 'self'; form-action 'self'";
const STATUSES = [200, 404, 503];
const CHECK_PAGES_MS = 1_000;

if (self.document) void openApp();
else serveApp();

async function openApp() {
  const task = new Promise((resolve) => {
    addEventListener('message', ({ data, source }) => {
      if (source === parent && ['erase', 'init'].includes(data?.method)) resolve(data.method);
    });
  });
  const notify = (method) => parent.postMessage({ jsonrpc: '2.0', method }, '*');
  notify('ready');
  const starting = startWorker().then(
    () => true,
    // Some browsers don't allow service workers in frames of other sites.
    () => notify('blocked'),
  );
  if ((await task) === 'erase') {
    await eraseStorage();
    notify('erased');
  } else if (await starting) {
    askForFiles();
    location.replace('/');
  }
}

/** Resolves when this version of the worker is active, because an earlier one may lack restrictions. */
async function startWorker() {
  const { serviceWorker } = navigator;
  // A mini-app can register the worker for a part of its site, which would keep an old version there.
  const registrations = await serviceWorker.getRegistrations();
  const partial = registrations.filter(({ scope }) => new URL(scope).pathname !== '/');
  await Promise.all(partial.map((each) => each.unregister()));
  const registration = await serviceWorker.register(SCRIPT, { updateViaCache: 'none' });
  await registration.update();
  for (;;) {
    const worker = registration.installing ?? registration.waiting ?? registration.active;
    if (worker.state === 'activated') return;
    await new Promise((resolve) => worker.addEventListener('statechange', resolve, { once: true }));
  }
}

/** Clears everything that a mini-app can store. Steps that the browser doesn't support fail without effect. */
async function eraseStorage() {
  const steps = [
    () => localStorage.clear(),
    () => sessionStorage.clear(),
    async () => {
      const databases = await indexedDB.databases();
      await Promise.all(
        databases.map(
          ({ name }) =>
            new Promise((resolve) => {
              const deletion = indexedDB.deleteDatabase(name);
              deletion.onsuccess = deletion.onerror = deletion.onblocked = resolve;
            }),
        ),
      );
    },
    async () => Promise.all((await caches.keys()).map((name) => caches.delete(name))),
    async () => {
      const folder = await navigator.storage.getDirectory();
      for await (const name of folder.keys()) await folder.removeEntry(name, { recursive: true });
    },
    async () => {
      for (const { domain, name, path } of await cookieStore.getAll()) await cookieStore.delete({ domain, name, path });
    },
  ];
  await Promise.allSettled(steps.map(async (step) => step()));
}

/** Inserted at the start of each page of a mini-app, so it can't use anything else from this file. */
function askForFiles() {
  try {
    // A frame inside the mini-app's page. The outer page handles the requests.
    if (parent.document) return;
  } catch {
    // The surrounding app has a different origin.
  }
  const ports = new Map();
  navigator.serviceWorker.addEventListener('message', ({ data: url, ports: [port] }) => {
    const id = `file ${crypto.randomUUID()}`;
    ports.set(id, port);
    parent.postMessage({ jsonrpc: '2.0', id, method: 'fetch', params: { request: { url } } }, '*');
  });
  addEventListener('message', ({ data, source }) => {
    if (source !== parent || !ports.has(data?.id)) return;
    ports.get(data.id).postMessage(data.result);
    ports.delete(data.id);
  });
  // Otherwise messages would only arrive after the page is parsed, which waits for its scripts.
  navigator.serviceWorker.startMessages();
}

function serveApp() {
  addEventListener('install', () => self.skipWaiting());
  addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));
  addEventListener('fetch', (event) => {
    const { referrer, url } = event.request;
    const { origin, pathname } = new URL(url);
    if (origin !== location.origin || pathname === SCRIPT) return;
    // The surrounding app opens the first page, which comes from the server.
    if (!event.clientId && !referrer.startsWith(`${origin}/`)) return;
    event.respondWith(answer(url, event.clientId));
  });
}

/**
 * Any page of the mini-app may answer before the surrounding app does. So the answer only determines a file's content,
 * not its permissions.
 */
async function answer(url, clientId) {
  const file = await askPages(url, clientId);
  const type = file ? String(file.headers['Content-Type']) : 'text/plain';
  const bytes = file ? Uint8Array.from(atob(file.body), (character) => character.charCodeAt(0)) : 'Bad address';
  const status = STATUSES.includes(file?.status) ? file.status : 400;
  const headers = { 'Content-Security-Policy': POLICY, 'Content-Type': type, 'Cache-Control': 'no-cache' };
  if (type !== 'text/html') {
    return new Response(bytes, { headers: { ...headers, 'Content-Length': bytes.length }, status });
  }
  const page = new TextDecoder()
    .decode(bytes)
    .replace(/^\s*(<!doctype[^>]*>)?/i, (start) => `${start}<script>(${askForFiles.toString()})()</script>`);
  return new Response(page, { headers: { ...headers, 'Content-Type': 'text/html; charset=utf-8' }, status });
}

async function askPages(url, clientId) {
  // Waits until the requesting page can receive messages, because it isn't in the list before that.
  await self.clients.get(clientId);
  const pages = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  let timer;
  const file = await new Promise((resolve) => {
    for (const page of pages) {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => resolve(data);
      page.postMessage(url, [port2]);
    }
    // Closed pages never answer, and a newer worker can't start until this request is finished.
    const check = async () => {
      const present = await Promise.all(pages.map(({ id }) => self.clients.get(id)));
      if (!present.some(Boolean)) resolve();
    };
    timer = setInterval(() => void check(), CHECK_PAGES_MS);
  });
  clearInterval(timer);
  return file;
}
