// What the page may load, and where it may connect. The built page contains the policy, because the phone and desktop
// shells send no headers. A web server must also send it as a header, because only that applies to workers.

/** Players that messages can embed. Their scripts run in their own frames, never in this page, which holds keys. */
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
 * What may be loaded in a frame. `public/boot/frames.js` adds the mini-apps and applies the policy. This site itself
 * isn't allowed: a mini-app could replace itself with this app, at an address that makes it call others.
 */
export const FRAME_POLICY = `frame-src ${EMBEDDED_PLAYERS.join(' ')}`;

export interface SecurityPolicyOptions {
  /** For the local development network, which has no certificates. */
  readonly allowLoopback?: boolean;
}

/** Browsers ignore `frame-ancestors` in the page itself, so it is only part of the header. */
export const securityHeader = (options: SecurityPolicyOptions): string =>
  `${securityPolicy(options)}; frame-ancestors 'self'`;

/** The policy for the page itself. */
export function securityPolicy({ allowLoopback = false }: SecurityPolicyOptions): string {
  const local = allowLoopback ? LOOPBACK : [];
  const directives: Readonly<Record<string, readonly string[]>> = {
    'default-src': ["'none'"],
    'script-src': ["'self'", "'wasm-unsafe-eval'"],
    'worker-src': ["'self'", 'blob:'],
    'child-src': ["'self'", 'blob:'],
    'style-src': ["'self'", "'unsafe-inline'"],
    // The page narrows this down itself.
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
