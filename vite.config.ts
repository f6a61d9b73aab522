import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build, defineConfig, minifySync, type Plugin } from 'vite';
import { compileMessages } from './scripts/compile-messages.ts';
import { nameStageFiles, STAGE_CHUNKS } from './scripts/stage-chunks.ts';
import { MINI_APP_DOMAIN } from './src/core/config/deployment.ts';
import { securityPolicy } from './src/shell/boot/security-policy.ts';

const buildId = process.env.BUILD_ID ?? gitCommit() ?? 'dev';

function gitCommit(): string | undefined {
  try {
    return execFileSync('git', ['rev-parse', '--short=12', 'HEAD'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    return undefined;
  }
}

/** Bundles the service worker into one classic script at the site root, so that its scope is "/". */
function serviceWorker(entry: string, fileName: string): Plugin {
  return {
    name: 'service-worker',
    apply: 'build',
    async generateBundle() {
      const result = await build({
        configFile: false,
        logLevel: 'warn',
        define: { __BUILD_ID__: JSON.stringify(buildId) },
        build: {
          write: false,
          copyPublicDir: false,
          rolldownOptions: { input: entry, output: { format: 'iife', entryFileNames: fileName } },
        },
      });
      const output = [result].flat().flatMap((r) => ('output' in r ? r.output : []));
      for (const chunk of output) {
        if (chunk.type === 'chunk') this.emitFile({ type: 'asset', fileName, source: chunk.code });
      }
    },
  };
}

/**
 * Writes the security policy and the time of the build into the page. `OSTREL_LOOPBACK=1` lets the page reach servers on
 * this machine. The development server's own inline script would break under the policy, so it has none.
 */
function pageHead(): Plugin {
  const policy = securityPolicy({ miniAppDomain: MINI_APP_DOMAIN, allowLoopback: process.env.OSTREL_LOOPBACK === '1' });
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}" />
    <meta name="build" content="${new Date().toISOString()}" />`;
  return {
    name: 'page-head',
    apply: 'build',
    // Before anything that loads, but after the encoding, which browsers look for in the first bytes only.
    transformIndexHtml: (html) => html.replace('<meta charset="utf-8" />', (charset) => `${charset}\n    ${head}`),
  };
}

/** What runs before the first frame is served as it lies in public/, so nobody else makes it smaller. */
function bootScripts(): Plugin {
  return {
    name: 'boot-scripts',
    apply: 'build',
    writeBundle({ dir = '' }) {
      for (const file of readdirSync(join(dir, 'boot'))) {
        const path = join(dir, 'boot', file);
        const { code, errors } = minifySync(file, readFileSync(path, 'utf8'));
        if (errors.length > 0) this.error(`${path} can't be read: ${errors[0]?.message}`);
        writeFileSync(path, code);
      }
    },
  };
}

export default defineConfig({
  plugins: [
    compileMessages(),
    react({ compiler: true }),
    tailwindcss(),
    pageHead(),
    nameStageFiles(),
    serviceWorker('src/sw.worker.ts', 'sw.js'),
    bootScripts(),
  ],
  define: { __BUILD_ID__: JSON.stringify(buildId) },
  worker: { format: 'es' },
  build: {
    target: 'baseline-widely-available',
    sourcemap: true,
    // What a part needs beside itself is mostly there already, and listing it would cost every import some bytes.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_, files, { hostType }) => (hostType === 'html' ? files : []),
    },
    // In thousands: the stages of the start are large on purpose.
    chunkSizeWarningLimit: 1_000,
    rolldownOptions: {
      output: { codeSplitting: STAGE_CHUNKS },
      // Of the cipher package only the cipher is used, but this constant would hold the rest.
      treeshake: { manualPureFunctions: ['_poly1305_aead'] },
      // Parts that wait for their moment may lie in the same file as what doesn't.
      // React's compiler has read by then which files it shall leave alone.
      checks: { ineffectiveDynamicImport: false, moduleLevelDirective: false },
    },
  },
});
