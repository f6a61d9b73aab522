// Runs third-party servers, in addition to our own stand-ins. Tests that need one are skipped if it isn't on the
// `PATH`:
//
//   describe('messages over a relay that takes one login', needs('rnostr'), () => {
//     const relay = await startServer('rnostr', ({ folder, port }) => ({ args: [writeSettings(folder, port)] }));
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { TestOptions } from 'vitest';
import { freePortBase } from './e2e/support/free-port-base.ts';
import { findOnPath } from './on-path.ts';

export type Program =
  | 'blossom-rs'
  | 'check-transaction'
  | 'firefox-esr'
  | 'livekit-server'
  | 'nostr-rs-relay'
  | 'pulseaudio'
  | 'remote-signer'
  | 'rnostr';

declare module 'vitest' {
  interface TaskMeta {
    /** The missing programs because of which the test is skipped. */
    missing?: readonly Program[];
  }
}

/** The options of a `describe` or `test` that needs these programs. */
export function needs(...programs: readonly Program[]): TestOptions {
  const missing = programs.filter((program) => !findOnPath(program));
  return missing.length > 0 ? { skip: true, meta: { missing } } : {};
}

/** The server's own folder and port, which it keeps until `close`. */
export interface Place {
  readonly folder: string;
  /** If it was chosen automatically, the next eleven ports are free too. */
  readonly port: number;
}

export interface Call {
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /**
   * Matches what the program prints when it is ready. If undefined, it is ready when it accepts connections on `port`.
   */
  readonly ready?: RegExp;
}

export interface RealServer extends Place {
  /** Everything that it has printed since its first start. */
  output(): string;
  /** Stops the program, but keeps its folder and port. */
  stop(signal?: NodeJS.Signals): Promise<void>;
  /** Starts the program again after `stop`. `describe` changes how it is called. */
  start(describe?: (place: Place) => Call | Promise<Call>): Promise<void>;
  /** Suspends the program: its sockets stay open, but it sends nothing. */
  pause(): void;
  resume(): void;
  close(): Promise<void>;
}

/** Long, because the machine may be busy. */
const PATIENCE_MS = 60_000;
const POLL_MS = 50;

/** Resolves when the program is ready. Uses a free port if none is given. */
export async function startServer(
  program: Program,
  describe: (place: Place) => Call | Promise<Call>,
  port?: number,
): Promise<RealServer> {
  const place = { folder: await mkdtemp(join(tmpdir(), `${program}-`)), port: port ?? (await freePortBase()) };
  let child: ChildProcess | undefined;
  let printed = '';
  const end = () => child?.kill('SIGKILL');
  process.on('exit', end);

  async function start(describeNow = describe): Promise<void> {
    if (await answers(place.port)) {
      throw Object.assign(new Error(`Somebody else listens on ${place.port}`), { code: 'EADDRINUSE' });
    }
    const { args = [], env, ready } = await describeNow(place);
    const from = printed.length;
    const started = spawn(findOnPath(program) ?? program, args, {
      cwd: place.folder,
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    child = started;
    started.on('error', (error) => (printed += error.message));
    for (const stream of [started.stdout, started.stderr]) stream.on('data', (data) => (printed += String(data)));
    const untilMs = Date.now() + PATIENCE_MS;
    while (!(ready ? ready.test(printed.slice(from)) : await answers(place.port))) {
      if (hasEnded(started) || Date.now() > untilMs) {
        await close();
        throw new Error(`${program} does not answer. It says:\n${printed}`);
      }
      await wait(POLL_MS);
    }
  }

  async function stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (!child || hasEnded(child)) return;
    const ended = once(child, 'exit');
    child.kill(signal);
    // Some programs wait until their last client has disconnected.
    const impatience = setTimeout(end, 5_000);
    await ended;
    clearTimeout(impatience);
  }

  async function close(): Promise<void> {
    await stop('SIGKILL');
    process.off('exit', end);
    await rm(place.folder, { recursive: true, force: true });
  }

  await start();
  return {
    ...place,
    output: () => printed,
    stop,
    start,
    pause: () => void child?.kill('SIGSTOP'),
    resume: () => void child?.kill('SIGCONT'),
    close,
  };
}

/** A program that could not be started has no process id. */
const hasEnded = ({ exitCode, pid, signalCode }: ChildProcess): boolean =>
  pid === undefined || exitCode !== null || signalCode !== null;

const answers = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });
