// `npm run bench` measures all rows, `npm run bench store verify` those whose file names begin so.
import { ensureChromium, ensurePackages } from '../../scripts/install.mjs';

ensurePackages();
ensureChromium();
const { runnerImport } = await import('vite');
const { module } = await runnerImport('./test/bench/run.ts', { configFile: false, logLevel: 'error' });
const [option, row] = process.argv.slice(2);
const isKept = option === '--row' ? await module.runRow(row) : await module.runBench(process.argv.slice(2));
// Rows may leave browsers and servers behind.
process.exit(isKept ? 0 : 1);
