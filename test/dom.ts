// React warns about `act()` unless the test environment declares support for it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The time limit for closing the window. The app's code keeps running until then, and may restart what closing stops.
 */
const MAX_END_MS = 1_000;
const { happyDOM: page } = globalThis as unknown as { readonly happyDOM: { abort: () => Promise<void> } };
const endPage = page.abort.bind(page);
const { setTimeout: wait } = globalThis;
page.abort = () => Promise.race([endPage(), new Promise<void>((resolve) => wait(resolve, MAX_END_MS))]);
