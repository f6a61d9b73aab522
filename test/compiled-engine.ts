// The compiled engine for signatures, in a process that has no server to fetch it from.
import { readFileSync } from 'node:fs';
import { openSecp256k1 } from '#src/core/relay/secp256k1-module.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';

const binary = readFileSync('node_modules/nostr-wasm/public/out/secp256k1.wasm');

export const compiledEngine = await openSecp256k1(binary);

/** Gives it to the page's own code as well. */
export async function loadCompiledEngine(): Promise<void> {
  const { fetch } = globalThis;
  globalThis.fetch = async () => new Response(binary);
  await loadSignatureEngine();
  globalThis.fetch = fetch;
}
