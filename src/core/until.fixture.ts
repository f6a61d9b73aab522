import { act } from 'react';

/** For tests of screens: waits until the check no longer throws, and lets React render meanwhile. */
export async function until(check: () => void) {
  for (let tries = 0; ; tries++) {
    await act(() => new Promise((resolve) => setTimeout(resolve, 5)));
    try {
      return check();
    } catch (error) {
      if (tries > 200) throw error;
    }
  }
}
