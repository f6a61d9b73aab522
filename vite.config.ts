import { execFileSync } from 'node:child_process';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build, defineConfig, type Plugin } from 'vite';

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

export default defineConfig({
  plugins: [react({ compiler: true }), tailwindcss(), serviceWorker('src/sw.worker.ts', 'sw.js')],
  define: { __BUILD_ID__: JSON.stringify(buildId) },
  worker: { format: 'es' },
  build: { target: 'baseline-widely-available', sourcemap: true },
});
