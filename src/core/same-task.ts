/** Far more than sending a message takes, from the text box to the socket. */
const MAX_STEPS = 500;

/**
 * Whether the work ends without waiting for anything but promises. Rejects if the work does. It runs now: until this
 * resolves, the page handles no further keystroke.
 */
export async function endsInSameTask(work: Promise<unknown>): Promise<boolean> {
  let hasEnded = false;
  const end = () => {
    hasEnded = true;
  };
  work.then(end, end);
  for (let step = 0; step < MAX_STEPS && !hasEnded; step++) await Promise.resolve();
  if (hasEnded) await work;
  return hasEnded;
}
