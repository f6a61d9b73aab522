// `npm start` and `npm run dev`: installs what is missing, then hands over to network.ts.
import { ensurePackages } from '../../scripts/install.mjs';

ensurePackages();
const { runnerImport } = await import('vite');
const { module } = await runnerImport('./test/network/run.ts', { configFile: false, logLevel: 'error' });
await module.runNetwork(process.argv.includes('--dev') ? 'dev' : 'built');
