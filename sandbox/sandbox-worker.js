// Below the sandbox's domain each mini-app has a name of its own, and the program holds its files. This script brings them
// into the frame. It runs in three places:
//
//   the first page   waits until the program has the app, and then opens it
//   the worker       is asked for each file of the app, and asks the pages of the frame
//   each page        asks the program around the frame
const SCRIPT = '/sandbox-worker.js';

if (self.document) void openApp();
else serveApp();

async function openApp() {
  const isReady = new Promise((resolve) => {
    addEventListener('message', ({ data, source }) => {
      if (source === parent && data?.method === 'init') resolve();
    });
  });
  const tell = (method) => parent.postMessage({ jsonrpc: '2.0', method }, '*');
  tell('ready');
  try {
    // The worker of an earlier visit will do: looking for a newer one can take for ever after the page was loaded again.
    const { ready } = navigator.serviceWorker;
    await Promise.race([navigator.serviceWorker.register(SCRIPT, { updateViaCache: 'none' }), ready]);
    await ready;
  } catch {
    // Some browsers give frames of other sites no worker.
    tell('blocked');
    return;
  }
  await isReady;
  askForFiles();
  location.replace('/');
}

/** Stands in each page of an app, before everything else, so it uses nothing of this file. */
function askForFiles() {
  try {
    // A page inside of the app's page. That one asks.
    if (parent.document) return;
  } catch {
    // The program around the frame is another site's.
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
  // Otherwise messages wait until the page has been read, and that waits for its scripts.
  navigator.serviceWorker.startMessages();
}

function serveApp() {
  addEventListener('install', () => self.skipWaiting());
  addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));
  addEventListener('fetch', (event) => {
    const { referrer, url } = event.request;
    const { origin, pathname } = new URL(url);
    if (origin !== location.origin || pathname === SCRIPT) return;
    // The program opens the first page, and the server has that.
    if (!event.clientId && !referrer.startsWith(`${origin}/`)) return;
    event.respondWith(answer(url, event.clientId));
  });
}

async function answer(url, clientId) {
  // A page that has just begun is not in the list before it can hear.
  await self.clients.get(clientId);
  const pages = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  const file = await new Promise((resolve) => {
    for (const page of pages) {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => resolve(data);
      page.postMessage(url, [port2]);
    }
  });
  if (!file) return new Response('Bad address', { status: 400 });
  const { body, headers, status, statusText } = file;
  const bytes = Uint8Array.from(atob(body), (character) => character.charCodeAt(0));
  if (headers['Content-Type'] !== 'text/html') return new Response(bytes, { headers, status, statusText });
  const page = new TextDecoder()
    .decode(bytes)
    .replace(/^\s*(<!doctype[^>]*>)?/i, (start) => `${start}<script>(${askForFiles.toString()})()</script>`);
  return new Response(page, {
    headers: { ...headers, 'Content-Type': 'text/html; charset=utf-8' },
    status,
    statusText,
  });
}
