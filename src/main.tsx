import './styles/fonts.ts';
import './styles/styles.css';

/** public/boot/last-screen.js: over when the conversation shows as it was left. */
const { lastScreen } = globalThis as { lastScreen?: Promise<void> };

// The program would only hold it up.
void Promise.resolve(lastScreen)
  .then(() => import('#src/shell/boot/start-program.tsx'))
  .then(({ startProgram }) => startProgram())
  .catch((error: unknown) => {
    // Nothing would ever answer in it.
    document.getElementById('last-screen')?.remove();
    throw error;
  });
