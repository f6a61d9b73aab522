import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { freePortBase } from '../e2e/support/free-port-base.ts';
import { serveFolder } from './app-server.ts';

test('navigation requests get the page, even if the path ends like a file name', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'app-'));
  await writeFile(join(folder, 'index.html'), 'the page');
  const port = await freePortBase();
  const server = await serveFolder(folder, port, '');
  onTestFinished(async () => {
    await server.close();
    await rm(folder, { recursive: true });
  });
  const statusOf = async (path: string, accept: string) =>
    (await fetch(`http://localhost:${port}${path}`, { headers: { accept } })).status;
  expect(await statusOf('/s/relay.example', 'text/html,*/*')).toBe(200);
  expect(await statusOf('/assets/page-1.js', 'text/html,*/*')).toBe(404);
  expect(await statusOf('/missing.png', 'image/*')).toBe(404);
});
