// The end-to-end tests run against a whole local network of their own.
import { createServer } from 'node:net';
import type { TestProject } from 'vitest/node';
import { type NetworkInfo, startNetwork } from '../network/network.ts';

declare module 'vitest' {
  interface ProvidedContext {
    network: NetworkInfo;
  }
}

export default async function setup(project: TestProject) {
  const network = await startNetwork({ portBase: await freePortBase(), app: 'built' });
  project.provide('network', network.info);
  return () => network.close();
}

const PORTS = 12;

/** A port whose next neighbours are free too. */
async function freePortBase(): Promise<number> {
  for (let tries = 0; tries < 50; tries++) {
    const base = 20_000 + Math.floor(Math.random() * 2_000) * PORTS;
    const free = await Promise.all(Array.from({ length: PORTS }, (_, index) => isFree(base + index)));
    if (free.every(Boolean)) return base;
  }
  throw new Error('no free ports on this machine');
}

const isFree = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const server = createServer();
    server.once('error', () => resolve(false));
    server.listen(port, 'localhost', () => server.close(() => resolve(true)));
  });
