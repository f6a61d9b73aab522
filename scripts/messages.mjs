// Prints every message of the sources as JSON, for translators: node scripts/messages.mjs [folder]
import { runnerImport } from 'vite';

const { module } = await runnerImport('./scripts/message-list.ts', { configFile: false, logLevel: 'error' });
try {
  const messages = module.listMessages(process.argv[2]);
  console.log(
    JSON.stringify(
      messages.map(({ id, defaultMessage }) => ({ id, defaultMessage })),
      null,
      2,
    ),
  );
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
