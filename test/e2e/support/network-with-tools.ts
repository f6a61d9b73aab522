import { inject } from 'vitest';
import { startNetwork } from '../../network/network.ts';
import { freePortBase } from './free-port-base.ts';

/** Starts a separate network whose pages include the tools of page-tools.ts. */
export async function startNetworkWithTools() {
  const answer = await fetch(inject('buildWithTools'));
  const builtIn = await answer.text();
  if (!answer.ok) throw new Error(builtIn);
  return startNetwork({ portBase: await freePortBase(), app: 'built', builtIn });
}
