import './styles/fonts.ts';
import './styles/styles.css';

/** public/boot/last-screen.js: over when the conversation shows as it was left. */
const { lastScreen } = globalThis as { lastScreen?: Promise<void> };
/** public/boot/boot-splash.js: loads the page again, or tells the person. */
const { showStartFailure } = globalThis as { showStartFailure?: () => void };

// The program would only hold it up.
void Promise.resolve(lastScreen)
  .then(() => import('#src/boot/start-program.tsx'))
  .then(({ startProgram }) => startProgram())
  .catch((error: unknown) => {
    showStartFailure?.();
    throw error;
  });
