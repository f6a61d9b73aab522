// `npm run voice`: runs a voice broker, which issues tokens for calls on a media server.
import { ensurePackages } from './install.mjs';

ensurePackages();
const { runnerImport } = await import('vite');
const { module } = await runnerImport('./scripts/voice/run-broker.ts', { configFile: false, logLevel: 'error' });
try {
  module.runBroker(process.env);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
