// Stands in for the video service's player. It has a clock instead of videos, and supports the same window messages.
import { createReadStream } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface VideoService {
  readonly origin: string;
  close(): Promise<void>;
}

export async function startVideoService(): Promise<VideoService> {
  const server = createServer((request, response) => {
    if (!request.url?.startsWith('/embed/')) return void response.writeHead(404).end();
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    createReadStream('test/network/apps/video-player.html').pipe(response);
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://videos.localhost:${(server.address() as AddressInfo).port}`,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
