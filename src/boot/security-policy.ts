// What the page may load and where it may connect. The built page carries the policy itself, since the phone and desktop
// shells send no headers. A web server sends it as a header too: only that reaches the workers.

/** Players that messages embed. Their scripts run in their own frames, never in this page, which holds keys. */
const EMBEDDED_PLAYERS = [
  'https://www.youtube-nocookie.com',
  'https://open.spotify.com',
  'https://platform.twitter.com',
  'https://www.instagram.com',
  'https://streamable.com',
  'https://odysee.com',
];
const LOOPBACK = ['http://localhost:*', 'http://127.0.0.1:*', 'ws://localhost:*', 'ws://127.0.0.1:*'];

/**
 * What may stand in a frame. `public/boot/frames.js` adds the mini-apps, and makes it hold. Not this site: a mini-app would
 * open the program in its place, at an address that makes it call others.
 */
export const FRAME_POLICY = `frame-src ${EMBEDDED_PLAYERS.join(' ')}`;

export interface SecurityPolicyOptions {
  /** For the network on the developer's own machine, which has no certificates. */
  readonly allowLoopback?: boolean;
}

/** Browsers heed who may frame a page only in a header. */
export const securityHeader = (options: SecurityPolicyOptions): string =>
  `${securityPolicy(options)}; frame-ancestors 'self'`;

/** As it stands in the page. */
export function securityPolicy({ allowLoopback = false }: SecurityPolicyOptions): string {
  const local = allowLoopback ? LOOPBACK : [];
  const directives: Readonly<Record<string, readonly string[]>> = {
    'default-src': ["'none'"],
    'script-src': ["'self'", "'wasm-unsafe-eval'"],
    'worker-src': ["'self'", 'blob:'],
    'child-src': ["'self'", 'blob:'],
    'style-src': ["'self'", "'unsafe-inline'"],
    // The page itself narrows this down.
    'frame-src': ['https:', ...(allowLoopback ? ['http://*.localhost:*'] : [])],
    'object-src': ["'none'"],
    'font-src': ["'self'", 'https:', 'data:', ...local],
    'base-uri': ["'self'"],
    'form-action': ["'self'"],
    'manifest-src': ["'self'"],
    'connect-src': ["'self'", 'blob:', 'https:', 'wss:', ...local],
    'img-src': ["'self'", 'data:', 'blob:', 'https:', ...local],
    'media-src': ["'self'", 'blob:', 'https:', ...local],
  };
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ');
}
