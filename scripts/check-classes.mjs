// Finds classes without effect: node scripts/check-classes.mjs
import { runnerImport } from 'vite';

const { module } = await runnerImport('./scripts/check-classes.ts', { configFile: false, logLevel: 'error' });
process.exitCode = (await module.checkClasses()) ? 0 : 1;
