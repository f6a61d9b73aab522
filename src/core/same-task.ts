/** Far more than a message takes from the text box to the socket. */
const MAX_STEPS = 500;

/**
 * Whether work ends without waiting for anything but promises; fails as the work does. It gets the time for it now: until
 * this resolves, the page takes no further key.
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
