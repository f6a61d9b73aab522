// Starts the local network on which all end-to-end tests run.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildApp } from '../../network/app-server.ts';
import { type NetworkInfo, startNetwork } from '../../network/network.ts';
import { freePortBase } from './free-port-base.ts';

declare module 'vitest' {
  interface ProvidedContext {
    network: NetworkInfo;
    /**
     * URL of a server that responds with the folder of a build that includes the test tools, as soon as it is ready.
     */
    buildWithTools: string;
  }
}

export default async function setup(project: TestProject) {
  const portBase = await freePortBase();
  const network = await startNetwork({ portBase, app: 'built' });
  project.provide('network', network.info);

  const folder = join('.local', String(portBase), 'app-with-tools');
  let built: Promise<void> | undefined;
  const builder = createServer((_, response) => {
    // Built on demand, because most runs of single files don't need it.
    built ??= buildApp(folder, 'test/e2e/support/page-tools.ts');
    built.then(
      () => response.end(folder),
      (error) => response.writeHead(500).end(String(error)),
    );
  });
  await new Promise<void>((resolve) => builder.listen(0, 'localhost', resolve));
  project.provide('buildWithTools', `http://localhost:${(builder.address() as AddressInfo).port}`);
  return async () => {
    builder.close();
    await network.close();
  };
}
