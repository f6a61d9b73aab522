// `npm run storm -- --seed 7 --minutes 10` runs the end-to-end tests' storms longer or with another seed. `absence`,
// `storm` or `tabs` before the options selects one of them. `--messages 5000` is for `absence`. `locked-out` and `floods`
// aren't tests and run alone.
import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { ensureChromium, ensurePackages } from '../../scripts/install.mjs';

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: {
    seed: { type: 'string', default: '7' },
    minutes: { type: 'string', default: '10' },
    messages: { type: 'string', default: '3000' },
  },
});
ensurePackages();
ensureChromium();
if (['locked-out', 'floods'].includes(positionals[0])) {
  const { runnerImport } = await import('vite');
  const file = `./test/storm/${positionals[0]}/run.ts`;
  const { module } = await runnerImport(file, { configFile: false, logLevel: 'error' });
  const [seed, minutes, flood] = [values.seed, values.minutes, values.messages].map(Number);
  process.exit((await module.attack({ seed, minutes, flood })) ? 0 : 1);
}
const env = {
  ...process.env,
  STORM_SEED: values.seed,
  STORM_MINUTES: values.minutes,
  STORM_MESSAGES: values.messages,
};
const files = `test/storm/${positionals[0] ?? ''}`;
const child = spawn('node_modules/.bin/vitest', ['run', '--project', 'e2e', files], { env, stdio: 'inherit' });
child.on('close', (code) => {
  process.exitCode = code ?? 1;
});
