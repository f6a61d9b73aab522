// Pages fetch the compiled engine for signatures from their server. Tests read it from the disk: without it, each of
// their thousands of signatures takes ten times as long.
import { readFile } from 'node:fs/promises';

const FILE = 'src/core/relay/secp256k1/secp256k1.wasm';
const { fetch } = globalThis;

globalThis.fetch = async (...[resource, options]: Parameters<typeof fetch>) =>
  typeof resource === 'string' && resource.endsWith(FILE)
    ? new Response(await readFile(FILE))
    : fetch(resource, options);
