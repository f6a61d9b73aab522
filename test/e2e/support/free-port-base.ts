import { createServer } from 'node:net';

const PORTS = 12;
/** From 32768 on, the system assigns ports to programs that ask for any free one, such as the relays of other tests. */
const [FIRST, END] = [20_000, 32_000];

/** Finds a port followed by enough free ones for a whole local network. */
export async function freePortBase(): Promise<number> {
  for (let tries = 0; tries < 50; tries++) {
    const base = FIRST + Math.floor((Math.random() * (END - FIRST)) / PORTS) * PORTS;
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
