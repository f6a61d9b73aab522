// Where the members develop software: a relay with all repositories, one with their issues and patches that returns few
// events per request, and a server with build logs.
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { makeCertificate } from './certificate.ts';
import { startTestRelay, type TestRelay } from './relay.ts';
import { makeManyTickets, seedRepositories } from './seed-repositories.ts';

export interface GitPlacesInfo {
  readonly index: string;
  readonly relay: string;
  readonly logs: string;
}

export interface GitPlaces {
  readonly info: GitPlacesInfo;
  readonly index: TestRelay;
  readonly relay: TestRelay;
  close(): Promise<void>;
}

/**
 * Given to `relay` only. `index` runs with the default of `startTestRelay`.
 */
const MAX_EVENTS = 100;

export async function startGitPlaces(): Promise<GitPlaces> {
  const index = await startTestRelay();
  const relay = await startTestRelay({ maxEvents: MAX_EVENTS });
  const logs = await startLogServer();
  // The seeded events are made from the URLs of the relay and the log server, so both must run
  // before this.
  const { announcements, activity } = seedRepositories({ relay: relay.url, logs: logs.url });
  // The announcements go to both relays, the activity just to `relay`. A client that knows only
  // `index` has to follow an announcement to find the rest.
  index.add(...announcements);
  relay.add(...announcements, ...activity);
  const end = new AbortController();
  void addTickets(relay, end.signal);
  return {
    info: { index: index.url, relay: relay.url, logs: logs.url },
    index,
    relay,
    async close() {
      // Comes first, so that `addTickets` stops at its next check and doesn't go on filling a
      // relay that is closing.
      end.abort();
      await Promise.all([index.close(), relay.close(), logs.close()]);
    },
  };
}

/** Runs in the background, so that the network starts without waiting. */
async function addTickets(relay: TestRelay, signal: AbortSignal): Promise<void> {
  for (const ticket of makeManyTickets()) {
    if (signal.aborted) return;
    relay.add(ticket);
    // Gives the event loop a turn after each ticket, so that the servers can answer requests while
    // the tickets are added.
    await nextTurn();
  }
}

const LINE = 'ok  one more check that nobody will ever read\n';
/**
 * 46 characters times 1,000 are 46,000. All are ASCII, so `CHUNK.length` is also the number of
 * bytes.
 */
const CHUNK = LINE.repeat(1_000);

/** `/endless.log` never ends. `/sent` returns how many bytes of it have been sent. */
async function startLogServer() {
  // One count for all requests to this server. It isn't reset when a client leaves.
  let sent = 0;
  const server = createServer(makeCertificate(), (request, response) => {
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Cross-Origin-Resource-Policy', 'cross-origin');
    response.setHeader('Content-Type', 'text/plain; charset=utf-8');
    if (request.url === '/sent') return void response.end(String(sent));
    if (request.url !== '/endless.log') return void response.end('3 checks, all of them passed\n');
    const write = () => {
      while (!response.destroyed) {
        sent += CHUNK.length;
        // `write` returns false when the response's buffer is full. The loop then stops until
        // `drain`, so a slow reader holds back the sender and memory doesn't fill up. If the
        // client leaves, the response is destroyed, which ends the loop.
        if (!response.write(CHUNK)) return void response.once('drain', write);
      }
    };
    return write();
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  return {
    url: `https://localhost:${(server.address() as AddressInfo).port}`,
    async close() {
      // A response to `/endless.log` doesn't end by itself, so `close` alone could wait for ever.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
