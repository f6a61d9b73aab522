import './styles/fonts.ts';
import './styles/styles.css';

/** Set by public/boot/last-screen.js. Resolves when the last conversation is shown. */
const { lastScreen } = globalThis as { lastScreen?: Promise<void> };
/** Defined by public/boot/boot-splash.js. Reloads the page or shows an error. */
const { showStartFailure } = globalThis as { showStartFailure?: () => void };

// Loading the app earlier would delay the last screen.
void Promise.resolve(lastScreen)
  .then(() => import('#src/boot/start-program.tsx'))
  .then(({ startProgram }) => startProgram())
  .catch((error: unknown) => {
    showStartFailure?.();
    throw error;
  });
