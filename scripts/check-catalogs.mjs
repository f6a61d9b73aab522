// Checks the translations: node scripts/check-catalogs.mjs [language…]
import { runnerImport } from 'vite';

const { module } = await runnerImport('./scripts/check-catalogs.ts', { configFile: false, logLevel: 'error' });
process.exitCode = module.checkCatalogs(process.argv.slice(2)) ? 0 : 1;
