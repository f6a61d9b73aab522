// `npm run bench` runs all benchmarks. `npm run bench store verify` runs those whose file names start with one of these
// words.
import { ensureChromium, ensurePackages } from '../../scripts/install.mjs';

ensurePackages();
ensureChromium();
const { runnerImport } = await import('vite');
const { module } = await runnerImport('./test/bench/run.ts', { configFile: false, logLevel: 'error' });
const [option, row] = process.argv.slice(2);
const isKept = option === '--row' ? await module.runRow(row) : await module.runBench(process.argv.slice(2));
// Benchmarks may leave browsers and servers running.
process.exit(isKept ? 0 : 1);
