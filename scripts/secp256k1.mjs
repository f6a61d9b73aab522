// Compiles src/core/relay/secp256k1/secp256k1.wasm. Run `node scripts/secp256k1.mjs FOLDER` with the folder of
// libsecp256k1's source code, version 0.7.1. Needs clang and lld, from version 14. Other builds of the library emulate
// numbers of 128 bits, which makes them several times slower in browsers.
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const TARGET = 'src/core/relay/secp256k1';

/** The library includes them, but uses little of them. The functions are in `secp256k1.c`. */
const HEADERS = {
  'stdio.h': '#define stderr 0\n#define fprintf(...) ((void)0)\n',
  'stdlib.h':
    '#include <stddef.h>\nvoid *malloc(size_t); void free(void *); void abort(void) __attribute__((noreturn));\n',
  'string.h': `#include <stddef.h>
void *memcpy(void *, const void *, size_t); void *memset(void *, int, size_t);
int memcmp(const void *, const void *, size_t); size_t strlen(const char *);
`,
};

const [source = '.'] = process.argv.slice(2);
const headers = mkdtempSync(join(tmpdir(), 'headers-'));
for (const [name, text] of Object.entries(HEADERS)) writeFileSync(join(headers, name), text);
const settings = {
  USE_FORCE_WIDEMUL_INT64: 1,
  ENABLE_MODULE_EXTRAKEYS: 1,
  ENABLE_MODULE_SCHNORRSIG: 1,
  // Larger tables save less than a tenth of the time.
  ECMULT_WINDOW_SIZE: 8,
  COMB_BLOCKS: 11,
  COMB_TEETH: 6,
};
const options = [
  '--target=wasm32',
  '-O3',
  '-flto',
  '-fno-builtin',
  '-nostdlib',
  '-w',
  '-Wl,--no-entry,--stack-first,--strip-all,--lto-O3,-z,stack-size=65536,--initial-memory=524288',
  ...[headers, source, join(source, 'include'), join(source, 'src')].map((folder) => `-I${folder}`),
  ...Object.entries(settings).map(([name, value]) => `-D${name}=${value}`),
];
const files = [join(TARGET, 'secp256k1.c'), '-o', join(TARGET, 'secp256k1.wasm')];
execFileSync(process.env.CLANG ?? 'clang', [...options, ...files], { stdio: 'inherit' });
copyFileSync(join(source, 'COPYING'), join(TARGET, 'LICENSE'));
rmSync(headers, { recursive: true });
