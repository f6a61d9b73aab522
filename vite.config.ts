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

/** Tells this build from every other, also from one of the same commit. */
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
 * Bundles the service worker into classic scripts at the site root, so that its scope is "/". It knows every file, so it
 * comes last. What words notifications is a script of its own: pages need not wait for it.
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
      // As the page's build does it, so that a file that both need has one name.
      sourcemap: true,
      rolldownOptions: {
        input: entry,
        output: { format: 'iife', entryFileNames: fileName },
        transform: { define: { 'import.meta': '{}' } },
      },
    },
  });

/** Everything that pages ask for, apart from the page itself. */
function describeBuild(dir: string): typeof __BUILD__ {
  const entries = readdirSync(dir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries.map(({ parentPath, name }) => `/${relative(dir, join(parentPath, name)).replaceAll(sep, '/')}`);
  return {
    id: builtAt,
    parts: paths.filter((path) => /^\/assets\/.*\.(?:js|css|wasm)$/.test(path)),
    texts: paths.filter((path) => /^\/assets\/texts-.*\.json$/.test(path)),
    // The settings are the site's own, and no build brings any.
    files: ['/env.js', ...paths.filter((path) => !path.startsWith('/assets/') && path !== '/index.html')],
  };
}

/**
 * Writes the security policy and the time of the build into the page. `OSTREL_LOOPBACK=1` lets the page reach servers on
 * this machine. The development server's own inline script would break under the policy, so it has none.
 */
function pageHead(): Plugin {
  const policy = securityPolicy({ allowLoopback: process.env.OSTREL_LOOPBACK === '1' });
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}" />
    <meta name="frames" content="${FRAME_POLICY}" data-apps="${MINI_APP_DOMAIN}" />
    <meta name="build" content="${builtAt}" />`;
  return {
    name: 'page-head',
    apply: 'build',
    // Before anything that loads, but after the encoding, which browsers look for in the first bytes only.
    transformIndexHtml: (html) => html.replace('<meta charset="utf-8" />', (charset) => `${charset}\n    ${head}`),
  };
}

/**
 * What runs before the first frame lies in public/, so nobody else makes it smaller and gives it a name by its content.
 * Without that, a page could meet the scripts of the next build.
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
 * The package for Base64 makes its tables of all other alphabets when it is imported. Nothing depends on that moment, so
 * those that nobody uses are left out.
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
 * Payments with Bitcoin need more of the curve's package than keys do. They get a copy of it, or the first script would
 * bring along what they need.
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
      // A constant's value is shorter than its name and the lists in which files hand it on.
      optimization: { inlineConst: { mode: 'all', pass: 3 } },
      output: { codeSplitting: STAGE_CHUNKS },
      // Of the cipher package only the cipher is used, but this constant would hold the rest.
      treeshake: { manualPureFunctions: ['_poly1305_aead'] },
      // Parts that wait for their moment may lie in the same file as what doesn't.
      // React's compiler has read by then which files it shall leave alone.
      checks: { ineffectiveDynamicImport: false, moduleLevelDirective: false },
    },
  },
});
