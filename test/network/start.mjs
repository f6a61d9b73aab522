// `npm start` and `npm run dev`: installs missing packages, then starts the local network.
import { ensurePackages } from '../../scripts/install.mjs';

ensurePackages();
const { runnerImport } = await import('vite');
const { module } = await runnerImport('./test/network/run.ts', { configFile: false, logLevel: 'error' });
await module.runNetwork(process.argv.includes('--dev') ? 'dev' : 'built');
