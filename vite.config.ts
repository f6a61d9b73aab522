import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join, relative, sep } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build, defineConfig, type InlineConfig, minifySync, type Plugin } from 'vite';
import { catalogFiles } from './scripts/catalog-files.ts';
import { compileMessages } from './scripts/compile-messages.ts';
import { licenses } from './scripts/licenses.ts';
import { nameStageFiles, STAGE_CHUNKS } from './scripts/stage-chunks.ts';
import { MINI_APP_DOMAIN } from './src/core/config/deployment.ts';
import packageJson from './package.json' with { type: 'json' };
import { FRAME_POLICY, securityPolicy } from './src/boot/security-policy.ts';

/** Identifies the build. Two builds of the same commit differ too. */
const builtAt = new Date().toISOString();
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

/**
 * Bundles the service worker into classic scripts at the root of the site, so that its scope is "/". Runs last, because
 * the worker contains the list of all files. The code for notifications is a separate script, so that pages don't wait
 * for it.
 */
function serviceWorker(): Plugin {
  return {
    name: 'service-worker',
    apply: 'build',
    writeBundle: {
      order: 'post',
      sequential: true,
      async handler({ dir = '' }) {
        const define = { __BUILD__: JSON.stringify(describeBuild(dir)) };
        await buildScript(dir, 'src/sw.worker.ts', 'sw.js', { define });
        await buildScript(dir, 'src/notify/worker/notifier.worker.ts', 'notifier.js', { plugins: [compileMessages()] });
      },
    },
  };
}

const buildScript = (dir: string, entry: string, fileName: string, options: Pick<InlineConfig, 'define' | 'plugins'>) =>
  build({
    ...options,
    configFile: false,
    logLevel: 'warn',
    build: {
      outDir: dir,
      emptyOutDir: false,
      copyPublicDir: false,
      // Like the page's build, so that files used by both get the same name.
      sourcemap: true,
      rolldownOptions: {
        input: entry,
        output: { format: 'iife', entryFileNames: fileName },
        transform: { define: { 'import.meta': '{}' } },
        checks: { bundlerTimings: false },
      },
    },
  });

/** All files that pages request, except the page itself. */
function describeBuild(dir: string): typeof __BUILD__ {
  const entries = readdirSync(dir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries.map(({ parentPath, name }) => `/${relative(dir, join(parentPath, name)).replaceAll(sep, '/')}`);
  return {
    id: builtAt,
    parts: paths.filter((path) => /^\/assets\/.*\.(?:js|css|wasm)$/.test(path)),
    texts: paths.filter((path) => /^\/assets\/texts-.*\.json$/.test(path)),
    // The settings belong to the site and aren't part of any build.
    files: ['/env.js', ...paths.filter((path) => !path.startsWith('/assets/') && path !== '/index.html')],
  };
}

/**
 * Adds the security policy and the time of the build to the page. `OSTREL_LOOPBACK=1` allows connections to servers on
 * this machine. The development server gets no policy, because that would block its own inline script.
 */
function pageHead(): Plugin {
  const policy = securityPolicy({ allowLoopback: process.env.OSTREL_LOOPBACK === '1' });
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}" />
    <meta name="frames" content="${FRAME_POLICY}" data-apps="${MINI_APP_DOMAIN}" />
    <meta name="build" content="${builtAt}" />`;
  return {
    name: 'page-head',
    apply: 'build',
    // Must precede everything that loads files, but follow the encoding, which browsers only look for in the first
    // bytes.
    transformIndexHtml: (html) => html.replace('<meta charset="utf-8" />', (charset) => `${charset}\n    ${head}`),
  };
}

/**
 * Scripts that run before the first frame are in public/, which Vite neither minifies nor names by content. This plugin
 * does both, because otherwise a page could load the scripts of the next build.
 */
function bootScripts(): Plugin {
  const folder = 'public/boot';
  const scripts = readdirSync(folder).map((file) => {
    const { code, errors } = minifySync(file, readFileSync(join(folder, file), 'utf8'));
    if (errors.length > 0) throw new Error(`${folder}/${file} can't be read: ${errors[0]?.message}`);
    const hash = createHash('sha256').update(code).digest('base64url').slice(0, 8);
    return { address: `/boot/${file}`, fileName: `assets/${basename(file, '.js')}-${hash}.js`, code };
  });
  return {
    name: 'boot-scripts',
    apply: 'build',
    transformIndexHtml: (html) =>
      scripts.reduce((page, { address, fileName }) => page.replace(address, `/${fileName}`), html),
    generateBundle() {
      for (const { fileName, code } of scripts) this.emitFile({ type: 'asset', fileName, source: code });
    },
    writeBundle: ({ dir = '' }) => rmSync(join(dir, 'boot'), { recursive: true, force: true }),
  };
}

/**
 * When it is imported, the Base64 package creates tables for all its other encodings. This marks the calls as free of
 * side effects, so that unused tables are removed.
 */
function unusedAlphabets(): Plugin {
  const maker = /(?<!function )\b(?:chain|alphabet|radix2?|padding|join|normalize|genBase58|genBech32)\(/g;
  return {
    name: 'unused-alphabets',
    apply: 'build',
    transform: {
      filter: { id: /\/@scure\/base\/index\.js$/ },
      handler: (code) => ({ code: code.replace(maker, '/* @__PURE__ */ $&'), map: null }),
    },
  };
}

/**
 * Bitcoin payments need more of the curves package than keys do. They get their own copy, because otherwise the first
 * script would contain those parts too.
 */
function curvesForBitcoin(): Plugin {
  const mark = '?bitcoin';
  return {
    name: 'curves-for-bitcoin',
    apply: 'build',
    enforce: 'pre',
    async resolveId(source, importer = '', options) {
      const isOfCopy = importer.endsWith(mark);
      const isCopied = source.startsWith('@noble/curves/') && importer.includes('/@scure/btc-signer/');
      if (!isCopied && !(isOfCopy && source.startsWith('.'))) return null;
      const file = await this.resolve(source, importer.replace(mark, ''), { ...options, skipSelf: true });
      return file && { ...file, id: file.id + mark };
    },
  };
}

export default defineConfig({
  plugins: [
    compileMessages(),
    unusedAlphabets(),
    curvesForBitcoin(),
    react({ compiler: true }),
    tailwindcss(),
    pageHead(),
    nameStageFiles(),
    catalogFiles(),
    serviceWorker(),
    bootScripts(),
    licenses(),
  ],
  define: { __BUILD_ID__: JSON.stringify(buildId), __VERSION__: JSON.stringify(packageJson.version) },
  worker: { format: 'es', rolldownOptions: { checks: { bundlerTimings: false } } },
  build: {
    target: 'baseline-widely-available',
    sourcemap: true,
    // Most dependencies of a lazily loaded file are already loaded, and listing them would make every import longer.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_, files, { hostType }) => (hostType === 'html' ? files : []),
    },
    // In kB. The files for the stages of the start are large on purpose.
    chunkSizeWarningLimit: 1_000,
    rolldownOptions: {
      // The value of a constant is shorter than its name with the import and export lists that it needs.
      optimization: { inlineConst: { mode: 'all', pass: 3 } },
      output: { codeSplitting: STAGE_CHUNKS },
      // Only the cipher of this package is used, but this constant would keep the rest.
      treeshake: { manualPureFunctions: ['_poly1305_aead'] },
      // Lazily loaded modules may be in the same file as others. The compiler has already evaluated the directives that
      // exclude files.
      checks: { bundlerTimings: false, ineffectiveDynamicImport: false, moduleLevelDirective: false },
    },
  },
});
