// The end-to-end tests run against a whole local network of their own.
import type { TestProject } from 'vitest/node';
import { type NetworkInfo, startNetwork } from '../network/network.ts';
import { freePortBase } from './free-port-base.ts';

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
