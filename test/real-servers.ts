// Servers that other people wrote and run, beside our own stand-ins. Where one isn't on the PATH, its tests are skipped:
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
    /** The programs for want of which a test is skipped. */
    missing?: readonly Program[];
  }
}

/** The options of a `describe` or a `test` that these programs take part in. */
export function needs(...programs: readonly Program[]): TestOptions {
  const missing = programs.filter((program) => !findOnPath(program));
  return missing.length > 0 ? { skip: true, meta: { missing } } : {};
}

/** What is the server's alone, from its first start to `close`. */
export interface Place {
  readonly folder: string;
  /** A free one has eleven free neighbours. */
  readonly port: number;
}

export interface Call {
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** What it prints when it is ready. Without it, the first connection to `port` says so. */
  readonly ready?: RegExp;
}

export interface RealServer extends Place {
  /** All that it has printed since its first start. */
  output(): string;
  /** Its folder and ports stay. */
  stop(signal?: NodeJS.Signals): Promise<void>;
  /** After `stop`; it may be called in another way than before. */
  start(describe?: (place: Place) => Call | Promise<Call>): Promise<void>;
  /** Its sockets stay open, and nothing comes through them. */
  pause(): void;
  resume(): void;
  close(): Promise<void>;
}

/** Others may keep the machine busy. */
const PATIENCE_MS = 60_000;
const LOOK_AGAIN_MS = 50;

/** Resolves when the program answers. Without a port it takes a free one. */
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
      await wait(LOOK_AGAIN_MS);
    }
  }

  async function stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (!child || hasEnded(child)) return;
    const ended = once(child, 'exit');
    child.kill(signal);
    // Some wait for their last client.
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

/** One that could not be started has no process either. */
const hasEnded = ({ exitCode, pid, signalCode }: ChildProcess): boolean =>
  pid === undefined || exitCode !== null || signalCode !== null;

const answers = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });
