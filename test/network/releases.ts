// Releases of the app as its developers would announce them, and the server with their files.
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { getPublicKey } from 'nostr-tools/pure';
import { version } from '../../package.json' with { type: 'json' };
import { RELEASE_APP_ID } from '#src/core/config/build-config.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { signFast } from '../compiled-engine.ts';
import { fixedBytes } from './seed-members.ts';

/**
 * Serves made-up files over HTTP and signs the events that announce them. Nothing is stored: the
 * path of a request decides both the bytes and the headers, and the announcements take hash and
 * size from the same function, so the two sides agree without shared state. The server must listen
 * first, because its port becomes part of each announced URL.
 */
const DAY = 86_400;

/** `open`: pages may read the file. `closed`: they may not. `changed`: the file differs from the announced one. */
type Place = 'open' | 'closed' | 'changed';
/**
 * Without a place the file counts as open; announceReleases fills that in when it builds the path.
 */
type ReleaseFile = readonly [name: string, platform: string, place?: Place];

const FILES: readonly ReleaseFile[] = [
  ['OSTREL.AppImage', 'linux-x86_64'],
  ['ostrel.deb', 'linux-x86_64'],
  ['OSTREL-setup.exe', 'windows-x86_64'],
  ['OSTREL-portable.exe', 'windows-x86_64', 'closed'],
  ['OSTREL-arm64.dmg', 'darwin-arm64'],
  ['OSTREL-x86_64.dmg', 'darwin-x86_64'],
  ['ostrel.apk', 'android-arm64'],
];
const EARLIER: readonly ReleaseFile[] = [
  ['OSTREL.AppImage', 'linux-x86_64', 'changed'],
  ['ostrel.apk', 'android-arm64'],
];

/** Not a real program, but large enough for the download to take a moment. */
const contentOf = (path: string): Buffer => Buffer.alloc(4 * 2 ** 20, `This is ${path} of the local network.\n`);

export async function startReleases() {
  const server = createServer(({ url = '' }, response) => {
    // The path starts with a slash, so the first part is empty: /closed/0.1.0/a gives closed.
    const [, place] = url.split('/');
    if (place !== 'closed') response.setHeader('Access-Control-Allow-Origin', '*');
    // The announced hash covers the content for the path itself. A changed file has other bytes
    // but the same length of 4 MiB, so its size still matches and only the hash reveals it.
    const content = contentOf(place === 'changed' ? 'another file' : url);
    response.writeHead(200, {
      'Content-Type': 'application/octet-stream',
      'Content-Disposition': 'attachment',
      'Content-Length': content.length,
    });
    response.end(content);
  });
  // Port 0 lets the system pick a free one.
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, 'localhost', resolve));
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;
  return {
    url,
    author: AUTHOR,
    events: announceReleases(url),
    async close() {
      // A download that is still running would otherwise hold up close, which waits for open
      // connections.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const KEY = fixedBytes('releases');
const AUTHOR = getPublicKey(KEY) as Pubkey;

function announceReleases(server: string): NostrEvent[] {
  const nowSecs = Math.floor(Date.now() / 1000);
  const announce = (name: string, days: number, files: readonly ReleaseFile[]): NostrEvent[] => {
    const sign = (kind: number, tags: string[][]) =>
      signFast({ kind, tags, content: '', created_at: nowSecs - days * DAY }, KEY, AUTHOR);
    // The files are signed first because the release event lists their ids.
    const assets = files.map(([file, platform, place = 'open']) => {
      const path = `/${place}/${name}/${file}`;
      const content = contentOf(path);
      return sign(3063, [
        ['url', server + path],
        ['x', createHash('sha256').update(content).digest('hex')],
        ['size', String(content.length)],
        ['f', platform],
      ]);
    });
    const own = [
      ['d', `${RELEASE_APP_ID}@${name}`],
      ['i', RELEASE_APP_ID],
      ['version', name],
      ['c', 'main'],
    ];
    return [...assets, sign(30_063, [...own, ...assets.map(({ id }) => ['e', id])])];
  };
  const past = ['0.1.4', '0.1.3', '0.1.2', '0.1.1', '0.1.0'];
  // The beta is dated now, a day after the current version. The past ones are two weeks apart:
  // 0.1.4 is 14 days old and 0.1.0 is 70.
  return [
    ...announce(version, 1, FILES),
    ...announce('0.2.0-beta', 0, EARLIER),
    ...past.flatMap((name, at) => announce(name, 14 * (at + 1), EARLIER)),
  ];
}
